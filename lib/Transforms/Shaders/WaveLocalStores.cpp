//===- WaveLocalStores.cpp - Store to wave-local memory by local pointers -===//
//
// Stages before rasterisation store to local memory by stlw. Drivers may pass a
// private pointer to it, which for alias analysis points to other memory than
// the loads after it. This pass converts these pointers to local ones.
//
//===----------------------------------------------------------------------===//

#include "IR/AddressSpaces.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Shaders/ShaderPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class WaveLocalStores : public ModulePass {
public:
  static char ID;
  WaveLocalStores() : ModulePass(ID) {}
  bool runOnModule(Module &M) override;
};
} // namespace

char WaveLocalStores::ID;
INITIALIZE_PASS(WaveLocalStores, "kgpu-wave-local-stores",
                "Store to wave-local memory by local pointers", false, false)

ModulePass *llvm::createWaveLocalStoresPass() { return new WaveLocalStores; }

/// Emits \p Store again, with a pointer to local memory.
static void replace(CallInst &Store, unsigned ID) {
  IRBuilder<> B(&Store);
  Value *Pointer = Store.getArgOperand(0), *Data = Store.getArgOperand(1);
  const DataLayout &DL = Store.getModule()->getDataLayout();
  Value *Local = B.CreateIntToPtr(
      B.CreatePtrToInt(Pointer, DL.getIntPtrType(Pointer->getType())),
      Data->getType()->getPointerTo(LOCAL_ADDR_SPACE));
  B.CreateCall(KGPU::getDeclaration(Store.getModule(), ID,
                                    {Local->getType(), Data->getType()}),
               {Local, Data});
  Store.eraseFromParent();
}

bool WaveLocalStores::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : make_early_inc_range(M)) {
    const unsigned ID = KGPU::getIntrinsicID(F);
    if ((ID != Intrinsic::kgpu_stlw && ID != Intrinsic::kgpu_fstlw) ||
        F.getArg(0)->getType()->getPointerAddressSpace() != PRIVATE_ADDR_SPACE)
      continue;
    for (User *U : make_early_inc_range(F.users()))
      if (auto *Store = dyn_cast<CallInst>(U)) {
        replace(*Store, ID);
        Changed = true;
      }
  }
  return Changed;
}
