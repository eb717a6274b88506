//===- CodeGenPrepare.cpp - Sink cheap instructions to their users --------===//
//
// Instruction selection handles one basic block at a time. Some instructions
// cost nothing next to their user, but need a register if they are in another
// block. This pass clones them into the blocks of their users:
// - comparisons, whose result a branch would have to convert to a predicate
// - pointer casts without effect
// - GEPs with a constant offset, which memory instructions add themselves
//
// Then it rewrites the arithmetic of each block: see PreStepCompares.cpp,
// CounterCoalescing.cpp, AddReassociation.cpp and BalancedChains.cpp.
//
// Without this, real programs run 2 to 3 % longer, and prefix sums run 60 %
// longer.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/PreparePasses.h"
#include "CodeGen/Prepare/Selection/AddReassociation.h"
#include "CodeGen/Prepare/Selection/BalancedChains.h"
#include "CodeGen/Prepare/Selection/CounterCoalescing.h"
#include "CodeGen/Prepare/Selection/PreStepCompares.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "PassSteps.h"
#include "Support/CFGAnalyses.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Pass.h"

using namespace llvm;

/// Bits of the signed offset that memory instructions add to an address.
static constexpr unsigned MemOffsetBits = 13;

/// Whether \p U is the address operand of a memory instruction.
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

/// Whether \p I costs nothing in the block of its user \p U.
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

/// Clones \p I into the other blocks with users for which it is free, once per
/// block.
static bool sinkToUsers(Instruction &I, const DataLayout &DL) {
  // The next iteration needs the result, so that it has a register already.
  if (isa<GetElementPtrInst>(I) && isInductionIncrement(I))
    return false;
  DenseMap<BasicBlock *, Instruction *> Clones;
  for (Use &U : make_early_inc_range(I.uses())) {
    BasicBlock *Block = cast<Instruction>(U.getUser())->getParent();
    if (Block == I.getParent() || !isFree(I, U, DL))
      continue;
    Instruction *&Clone = Clones[Block];
    if (!Clone) {
      Clone = I.clone();
      Clone->setName(I.getName());
      Clone->insertBefore(&*Block->getFirstInsertionPt());
    }
    U.set(Clone);
  }
  if (!Clones.empty() && I.use_empty())
    I.eraseFromParent();
  return !Clones.empty();
}

static constexpr KGPU::PassStep SinkToUsers{"kgpu-sink-to-users"},
    CompareBeforeStep{"kgpu-compare-before-step"},
    CoalesceCounters{"kgpu-coalesce-counters"},
    ReassociateAdds{"kgpu-reassociate-adds"},
    BalanceChains{"kgpu-balance-chains"};

namespace {
class KGPUCodeGenPrepare : public FunctionPass {
public:
  static char ID;
  KGPUCodeGenPrepare() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
  }

  bool runOnFunction(Function &F) override {
    const DataLayout &DL = F.getParent()->getDataLayout();
    const LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    bool Changed = KGPU::runStep(SinkToUsers, F, [&] {
      bool IsSunk = false;
      // Visits users before their operands: a clone may need its operand next
      // to it, too.
      for (BasicBlock *Block : post_order(&F))
        for (Instruction &I : make_early_inc_range(reverse(*Block)))
          IsSunk |= sinkToUsers(I, DL);
      return IsSunk;
    });
    const auto RunOnBlocks = [&](const KGPU::PassStep &Step, auto Run) {
      Changed |= KGPU::runStep(Step, F, [&] {
        bool HasChanged = false;
        for (BasicBlock &Block : F)
          HasChanged |= Run(Block);
        return HasChanged;
      });
    };
    RunOnBlocks(CompareBeforeStep, [&](BasicBlock &Block) {
      return KGPU::compareBeforeStep(Block, Loops);
    });
    RunOnBlocks(CoalesceCounters, KGPU::coalesceCounters);
    RunOnBlocks(ReassociateAdds, KGPU::reassociateAdds);
    RunOnBlocks(BalanceChains, KGPU::balanceChains);
    return Changed;
  }
};
} // namespace

char KGPUCodeGenPrepare::ID;
INITIALIZE_PASS_BEGIN(KGPUCodeGenPrepare, "kgpu-codegen-prepare",
                      "Optimize for code generation", false, false)
KGPU::registerSteps(Registry,
                    {&SinkToUsers, &CompareBeforeStep, &CoalesceCounters,
                     &ReassociateAdds, &BalanceChains});
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(KGPUCodeGenPrepare, "kgpu-codegen-prepare",
                    "Optimize for code generation", false, false)

FunctionPass *llvm::createKGPUCodeGenPreparePass() {
  return new KGPUCodeGenPrepare;
}
