//===- ReleaseOrdering.cpp - Wait for earlier writes at release fences ----===//
//
// Workaround for chips on which a release fence doesn't wait for earlier writes
// if its memory scope is all devices. After each such fence, this pass inserts
// two loads from a buffer that the runtime reserves: they return only when the
// earlier writes have completed. Before a store with release semantics and the
// same scope, it inserts such a fence with its loads.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "IR/AddressSpaces.h"
#include "IR/AtomicScope.h"
#include "IR/Intrinsics/AtomicOrders.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/OpenCL/OpenCLPasses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class ReleaseOrdering : public FunctionPass {
public:
  static char ID;
  ReleaseOrdering() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace

static CallInst *createFence(IRBuilder<> &B, AtomicOrdering Order,
                             SynchronizationScope Scope) {
  constexpr unsigned GlobalMemory = 2;
  Module *M = B.GetInsertBlock()->getModule();
  return B.CreateCall(
      KGPU::getDeclaration(M, Intrinsic::kgpu_atomic_work_item_fence),
      {B.getInt32(GlobalMemory), B.getInt32(unsigned(Order)),
       B.getInt32(Scope)});
}

/// If \p I is a store that releases to all devices, inserts a release fence
/// before it and returns the fence; returns null otherwise. The store becomes
/// relaxed, unless it is sequentially consistent.
static CallInst *splitReleaseStore(Instruction &I) {
  auto *Store = dyn_cast<StoreInst>(&I);
  if (!Store || !Store->isAtomic() ||
      KGPU::getSynchScope(*Store) != MemoryScopeAllSVMDevices ||
      !isReleaseOrStronger(Store->getOrdering()))
    return nullptr;
  if (Store->getOrdering() != AtomicOrdering::SequentiallyConsistent)
    Store->setOrdering(AtomicOrdering::Monotonic);
  IRBuilder<> B(Store);
  return createFence(B, AtomicOrdering::Release, MemoryScopeAllSVMDevices);
}

/// Includes fences whose order or scope isn't constant.
static bool mayReleaseToAllDevices(const Instruction &I) {
  if (KGPU::getIntrinsicID(I) != Intrinsic::kgpu_atomic_work_item_fence)
    return false;
  auto *Order = dyn_cast<ConstantInt>(I.getOperand(1));
  auto *Scope = dyn_cast<ConstantInt>(I.getOperand(2));
  return (!Scope || Scope->getZExtValue() == MemoryScopeAllSVMDevices) &&
         (!Order ||
          isReleaseOrStronger(KGPU::decodeMemoryOrder(Order->getZExtValue())));
}

static void waitForWrites(CallInst &Fence) {
  IRBuilder<> B(Fence.getNextNode());
  Type *I32 = B.getInt32Ty(), *I64 = B.getInt64Ty(),
       *Pointer = I32->getPointerTo(GLOBAL_ADDR_SPACE);
  Value *Scratch = B.CreateCall(KGPU::getDeclaration(
      Fence.getModule(), Intrinsic::kgpu_get_scratch_ptr, Pointer));
  constexpr int64_t Alignment = 512, SecondOffset = 256;
  Value *Base = B.CreateAnd(B.CreatePtrToInt(Scratch, I64), -Alignment);
  for (int64_t Offset : {int64_t(0), SecondOffset}) {
    LoadInst *Load = B.CreateAlignedLoad(
        I32, B.CreateIntToPtr(B.CreateAdd(Base, B.getInt64(Offset)), Pointer),
        Align(4), /*isVolatile=*/true);
    Load->setAtomic(AtomicOrdering::Monotonic,
                    KGPU::getSyncScopeID(B.getContext(), MemoryScopeDevice));
  }
  createFence(B, AtomicOrdering::AcquireRelease, MemoryScopeDevice);
}

bool ReleaseOrdering::runOnFunction(Function &F) {
  if (!getTargetFeatures().getWorkarounds().PatchSVMReleaseOrdering())
    return false;
  SmallVector<CallInst *, 4> Fences;
  for (Instruction &I : instructions(F))
    if (CallInst *Fence = splitReleaseStore(I))
      Fences.push_back(Fence);
    else if (mayReleaseToAllDevices(I))
      Fences.push_back(cast<CallInst>(&I));
  for (CallInst *Fence : Fences)
    waitForWrites(*Fence);
  return !Fences.empty();
}

char ReleaseOrdering::ID;
INITIALIZE_PASS(ReleaseOrdering, "kgpu-release-ordering",
                "Complete writes after a release fence", false, false)

FunctionPass *llvm::createReleaseOrderingPass() { return new ReleaseOrdering; }
