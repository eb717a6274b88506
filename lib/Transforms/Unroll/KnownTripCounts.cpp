//===- KnownTripCounts.cpp - Make trip counts of window loops constant ----===//
//
// Loops over the window around a pixel have a constant trip count, but scalar
// evolution only finds it if it knows that the limit doesn't overflow. So such
// loops weren't unrolled:
//
//   for (int i = x - 1; i <= x + 1; i++)      3 iterations, unless x + 1 wraps
//
// This pass lets them end when the induction variable equals its last value,
// a constant distance from the first one.
//
// Without this, a recorded filter of images runs 1.7 times as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/WindowLoops.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace {
class KnownTripCounts : public FunctionPass {
public:
  static char ID;
  KnownTripCounts() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
};
} // namespace

char KnownTripCounts::ID;
INITIALIZE_PASS_BEGIN(KnownTripCounts, "kgpu-known-trip-counts",
                      "Make trip counts of window loops constant", false, false)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(KnownTripCounts, "kgpu-known-trip-counts",
                    "Make trip counts of window loops constant", false, false)

FunctionPass *llvm::createKnownTripCountsPass() { return new KnownTripCounts; }

static bool endAtLastValue(const Loop &L) {
  const auto [Test, Counter, TripCount, Distance] = KGPU::matchWindowLoop(L);
  if (!Test || !Test->hasOneUse() || isa<Constant>(Test->getOperand(1)))
    return false;
  BasicBlock *Before = L.getLoopPredecessor();
  IRBuilder<> B(Before->getTerminator());
  Value *First = Counter->getIncomingValueForBlock(Before);
  Value *Last =
      B.CreateAdd(First, ConstantInt::getSigned(First->getType(), Distance));
  const auto *Branch = cast<BranchInst>(L.getHeader()->getTerminator());
  Test->setPredicate(L.contains(Branch->getSuccessor(0)) ? ICmpInst::ICMP_NE
                                                         : ICmpInst::ICMP_EQ);
  Test->setOperand(1, Last);
  return true;
}

bool KnownTripCounts::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  for (const Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    Changed |= endAtLastValue(*L);
  return Changed;
}
