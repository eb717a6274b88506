//===- CounterChains.cpp - Counters that are made of many others ----------===//

#include "Transforms/Unroll/CounterChains.h"
#include "Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace {
class CounterChains : public FunctionPass {
public:
  static char ID;
  CounterChains() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addRequiredID(LoopSimplifyID);
    AU.addPreserved<ScalarEvolutionWrapperPass>();
    AU.addPreservedID(LoopSimplifyID);
    AU.setPreservesCFG();
  }
};
} // namespace

char CounterChains::ID;
INITIALIZE_PASS(CounterChains, "kgpu-counter-chains",
                "Counters that are made of many others", false, false)

FunctionPass *llvm::createCounterChainsPass() { return new CounterChains; }

/// Whether a counter of \p L is written out with those of about eight loops
/// before it: each adds itself, its step, and what stands between the two.
static bool continuesManyLoops(const Loop &L, ScalarEvolution &SE) {
  constexpr unsigned LongExpression = 32;
  return any_of(L.getHeader()->phis(), [&](PHINode &Phi) {
    return SE.isSCEVable(Phi.getType()) &&
           SE.getSCEV(&Phi)->getExpressionSize() > LongExpression;
  });
}

/// Whether \p I is a number that would be written out with many others. Those
/// that a loop counts stay what they are.
static bool isLong(Instruction &I, ScalarEvolution &SE) {
  constexpr unsigned LongExpression = 16;
  if (!(I.getType()->isIntegerTy() || isa<GetElementPtrInst>(I)) ||
      !SE.isSCEVable(I.getType()) || I.isTerminator())
    return false;
  const SCEV *Number = SE.getSCEV(&I);
  return !isa<SCEVAddRecExpr>(Number) &&
         Number->getExpressionSize() > LongExpression;
}

/// The same value in front of \p Next: "x | x" is nothing that scalar evolution
/// looks through.
static Value *createSame(Instruction &I, Instruction &Next) {
  IRBuilder<> B(&Next);
  if (I.getType()->isIntegerTy())
    return B.CreateOr(&I, &I);
  Value *Number = B.CreatePtrToInt(
      &I, I.getModule()->getDataLayout().getIntPtrType(I.getType()));
  return B.CreateIntToPtr(B.CreateOr(Number, Number), I.getType());
}

/// Lets loops take a sum of many addends for one number.
static bool cutSums(Function &F, const LoopInfo &Loops, ScalarEvolution &SE) {
  bool Changed = false;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F)) {
    // No other loop reads what is summed up there.
    if (const Loop *L = Loops.getLoopFor(Block); L && L->isInnermost())
      continue;
    for (Instruction &I : make_early_inc_range(*Block)) {
      if (!isLong(I, SE))
        continue;
      SE.forgetValue(&I);
      Instruction *Next =
          isa<PHINode>(I) ? &*Block->getFirstInsertionPt() : I.getNextNode();
      SmallVector<Use *, 4> Uses(make_pointer_range(I.uses()));
      Value *Same = createSame(I, *Next);
      for (Use *U : Uses)
        U->set(Same);
      Changed = true;
    }
  }
  return Changed;
}

bool CounterChains::runOnFunction(Function &F) {
  const auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  if (Loops.empty())
    return false;
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  const bool HasCut = cutSums(F, Loops, SE);
  // In the program's order, so that the first long counter ends the search.
  if (none_of(Loops.getLoopsInPreorder(),
              [&](const Loop *L) { return continuesManyLoops(*L, SE); }))
    return HasCut;
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = HasCut;
  for (Loop *L : Loops)
    Changed |= formLCSSARecursively(*L, DT, &Loops, &SE);
  return Changed;
}
