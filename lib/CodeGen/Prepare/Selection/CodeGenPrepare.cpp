//===- CodeGenPrepare.cpp - Cheap values next to their users (sinking) ----===//
//
// Selection sees one block at a time. What costs nothing beside its user costs
// a register and an instruction in another block: comparisons, which would be
// kept as numbers, conversions without effect, and constant distances from an
// address, which memory instructions add themselves.
//
// Without this, real programs take 2 to 3 % longer, and prefix sums 60 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/Prepare/Selection/AddReassociation.h"
#include "CodeGen/Prepare/Selection/BalancedChains.h"
#include "CodeGen/Prepare/Selection/CounterCoalescing.h"
#include "CodeGen/Prepare/Selection/PreStepCompares.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Pass.h"

using namespace llvm;

/// Bits of the distance that a memory instruction adds to an address.
static constexpr unsigned MemOffsetBits = 13;

/// Whether \p U is where a memory instruction takes its address.
static bool isAddress(const Use &U) {
  auto *I = cast<Instruction>(U.getUser());
  switch (KGPU::getIntrinsicID(*I)) {
  case Intrinsic::kgpu_fload_component:
  case Intrinsic::kgpu_iload_component:
    return true;
  default:
    return getLoadStorePointerOperand(I) == U.get() &&
           !(isa<StoreInst>(I) && I->getOperand(0) == U.get());
  }
}

/// Whether \p I costs nothing in front of the user \p U.
static bool isFree(const Instruction &I, const Use &U, const DataLayout &DL) {
  if (isa<PHINode>(U.getUser()))
    return false;
  if (isa<CmpInst>(I))
    return true;
  if (auto *Cast = dyn_cast<CastInst>(&I))
    return Cast->getSrcTy()->isPointerTy() &&
           Cast->getDestTy()->isPointerTy() && Cast->isNoopCast(DL);
  auto *GEP = dyn_cast<GEPOperator>(&I);
  APInt Offset(GEP ? DL.getIndexTypeSizeInBits(GEP->getType()) : 1, 0);
  return GEP && isAddress(U) && GEP->accumulateConstantOffset(DL, Offset) &&
         Offset.isSignedIntN(MemOffsetBits);
}

/// Gives every other block that uses \p I a copy of its own.
static bool copyToUsers(Instruction &I, const DataLayout &DL) {
  // The next iteration has the result in a register anyway.
  if (isa<GetElementPtrInst>(I) && isCounterStep(I))
    return false;
  DenseMap<BasicBlock *, Instruction *> Copies;
  for (Use &U : make_early_inc_range(I.uses())) {
    BasicBlock *Block = cast<Instruction>(U.getUser())->getParent();
    if (Block == I.getParent() || !isFree(I, U, DL))
      continue;
    Instruction *&Copy = Copies[Block];
    if (!Copy) {
      Copy = I.clone();
      Copy->setName(I.getName());
      Copy->insertBefore(&*Block->getFirstInsertionPt());
    }
    U.set(Copy);
  }
  if (!Copies.empty() && I.use_empty())
    I.eraseFromParent();
  return !Copies.empty();
}

namespace {
class KGPUCodeGenPrepare : public FunctionPass {
public:
  static char ID;
  KGPUCodeGenPrepare() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<LoopInfoWrapperPass>();
  }

  bool runOnFunction(Function &F) override {
    const DataLayout &DL = F.getParent()->getDataLayout();
    const LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    bool Changed = false;
    // Users first: a copy may want its operand beside it, too.
    for (BasicBlock *Block : post_order(&F))
      for (Instruction &I : make_early_inc_range(reverse(*Block)))
        Changed |= copyToUsers(I, DL);
    for (BasicBlock &Block : F) {
      Changed |= KGPU::compareBeforeStep(Block, Loops);
      Changed |= KGPU::shareCounters(Block);
      Changed |= KGPU::reassociateAdds(Block);
      Changed |= KGPU::balanceChains(Block);
    }
    return Changed;
  }
};
} // namespace

char KGPUCodeGenPrepare::ID;
INITIALIZE_PASS_BEGIN(KGPUCodeGenPrepare, "kgpu-codegen-prepare",
                      "Optimize for code generation", false, false)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(KGPUCodeGenPrepare, "kgpu-codegen-prepare",
                    "Optimize for code generation", false, false)

FunctionPass *llvm::createKGPUCodeGenPreparePass() {
  return new KGPUCodeGenPrepare;
}
