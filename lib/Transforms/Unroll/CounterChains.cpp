//===- CounterChains.cpp - Counters that go on through many loops ---------===//

#include "Transforms/Unroll/CounterChains.h"
#include "Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/Dominators.h"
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
                "Counters that go on through many loops", false, false)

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

bool CounterChains::runOnFunction(Function &) {
  const auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  // In the program's order, so that the first long counter ends the search.
  if (none_of(Loops.getLoopsInPreorder(),
              [&](const Loop *L) { return continuesManyLoops(*L, SE); }))
    return false;
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = false;
  for (Loop *L : Loops)
    Changed |= formLCSSARecursively(*L, DT, &Loops, &SE);
  return Changed;
}
