//===- KernelSPLockInit.cpp - Initialise locks in local memory ------------===//
//
// Atomic operations that the GPU has no instruction for take a lock in local
// memory, whose contents are undefined when a kernel starts. Each kernel that
// uses one of the two locks, also in functions that it calls, begins with
// stores of 0 to both of them and a barrier.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class KernelSPLockInit : public ModulePass {
public:
  static char ID;
  KernelSPLockInit() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
  StringRef getPassName() const override {
    return "OpenCL SP Lock Initialization";
  }
};
} // namespace

static constexpr unsigned Locks[] = {Intrinsic::kgpu_sp_ex_lock_ptr,
                                     Intrinsic::kgpu_sp_atomic_lock_ptr};

/// Adds the kernels to \p Kernels that call \p F, directly or indirectly.
static void findKernels(Function &F, SmallPtrSetImpl<const Function *> &Visited,
                        SmallVectorImpl<Function *> &Kernels) {
  for (User *U : F.users()) {
    auto *I = dyn_cast<Instruction>(U);
    if (!I || !Visited.insert(I->getFunction()).second)
      continue;
    if (KGPU::isOpenclKernelFunction(*I->getFunction()))
      Kernels.push_back(I->getFunction());
    findKernels(*I->getFunction(), Visited, Kernels);
  }
}

static void initializeLocks(Function &Kernel) {
  IRBuilder<> B(&Kernel.getEntryBlock().front());
  Module *M = Kernel.getParent();
  for (unsigned Lock : Locks)
    B.CreateAlignedStore(
        B.getInt32(0),
        B.CreateCall(KGPU::getDeclaration(
            M, Lock, B.getInt32Ty()->getPointerTo(LOCAL_ADDR_SPACE))),
        Align(4));
  B.CreateCall(KGPU::getDeclaration(M, Intrinsic::kstr_barrier), B.getInt32(1));
}

bool KernelSPLockInit::runOnModule(Module &M) {
  SmallPtrSet<const Function *, 16> Visited;
  SmallVector<Function *, 4> Kernels;
  for (Function &F : M)
    if (F.isDeclaration() && is_contained(Locks, KGPU::getIntrinsicID(F)))
      findKernels(F, Visited, Kernels);
  for (Function *Kernel : Kernels)
    initializeLocks(*Kernel);
  return !Kernels.empty();
}

char KernelSPLockInit::ID;
INITIALIZE_PASS(KernelSPLockInit, "KernelSPLockInitPass",
                "Initialise locks in local memory", false, false)

ModulePass *llvm::createKernelSPLockInitPass() { return new KernelSPLockInit; }
