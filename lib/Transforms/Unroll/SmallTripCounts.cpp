//===- SmallTripCounts.cpp - Loops that end soon (small trip counts) ------===//

#include "Transforms/Unroll/SmallTripCounts.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace {
/// The test behind each iteration, which has to hold for another one.
struct LoopTest {
  const SCEVAddRecExpr *Counter = nullptr;
  ICmpInst::Predicate Order = ICmpInst::BAD_ICMP_PREDICATE;
  const SCEV *Limit = nullptr;

  LoopTest(const Loop &L, ScalarEvolution &SE);
  /// Those whose first one ends the loop; none if there is only one.
  iterator_range<const SCEV *const *> getLimits() const;
};
} // namespace

LoopTest::LoopTest(const Loop &L, ScalarEvolution &SE) {
  const BasicBlock *Latch = L.getLoopLatch();
  const auto *Branch =
      Latch ? dyn_cast<BranchInst>(Latch->getTerminator()) : nullptr;
  const auto *Test = Branch && Branch->isConditional()
                         ? dyn_cast<ICmpInst>(Branch->getCondition())
                         : nullptr;
  if (!Test || !SE.isSCEVable(Test->getOperand(0)->getType()))
    return;
  Order = L.contains(Branch->getSuccessor(0)) ? Test->getPredicate()
                                              : Test->getInversePredicate();
  const SCEV *Left = SE.getSCEV(Test->getOperand(0));
  Limit = SE.getSCEV(Test->getOperand(1));
  if (!isa<SCEVAddRecExpr>(Left)) {
    std::swap(Left, Limit);
    Order = ICmpInst::getSwappedPredicate(Order);
  }
  Counter = dyn_cast<SCEVAddRecExpr>(Left);
  if (Counter && (Counter->getLoop() != &L || !Counter->isAffine()))
    Counter = nullptr;
}

iterator_range<const SCEV *const *> LoopTest::getLimits() const {
  const auto GetKind = [this] {
    switch (Order) {
    case ICmpInst::ICMP_SLT:
      return scSMinExpr;
    case ICmpInst::ICMP_ULT:
      return scUMinExpr;
    case ICmpInst::ICMP_SGT:
      return scSMaxExpr;
    case ICmpInst::ICMP_UGT:
      return scUMaxExpr;
    default:
      return scUnknown;
    }
  };
  const auto *Several = dyn_cast_or_null<SCEVMinMaxExpr>(Limit);
  return Counter && Several && Several->getSCEVType() == GetKind()
             ? Several->operands()
             : iterator_range<const SCEV *const *>(nullptr, nullptr);
}

unsigned KGPU::getMostIterations(const Loop &L, ScalarEvolution &SE) {
  unsigned Most = SE.getSmallConstantMaxTripCount(&L);
  const LoopTest Test(L, SE);
  for (const SCEV *Limit : Test.getLimits()) {
    const auto *Way = dyn_cast<SCEVConstant>(
        SE.getMinusSCEV(Limit, Test.Counter->getStart()));
    const auto *Step =
        dyn_cast<SCEVConstant>(Test.Counter->getStepRecurrence(SE));
    // A counter that jumps over the limit may begin again.
    if (!Way || !Step || Step->isZero() ||
        !Way->getAPInt().srem(Step->getAPInt()).isZero())
      continue;
    const APInt Steps = Way->getAPInt().sdiv(Step->getAPInt());
    if (Steps.isNonNegative() && Steps.ult(Most ? Most : ~0u))
      Most = Steps.getZExtValue() + 1;
  }
  return Most;
}

bool KGPU::hasSeveralLimits(const Loop &L, ScalarEvolution &SE) {
  return !LoopTest(L, SE).getLimits().empty();
}

bool KGPU::iteratesOverTile(const Loop &L, ScalarEvolution &SE) {
  const LoopTest Test(L, SE);
  return any_of(Test.getLimits(), [&](const SCEV *Limit) {
    const SCEV *Way = SE.getMinusSCEV(Limit, Test.Counter->getStart());
    // There is none between pointers into different objects.
    return !isa<SCEVCouldNotCompute>(Way) &&
           !SCEVExprContains(Way, [](const SCEV *S) {
             return isa<SCEVMinMaxExpr, SCEVAddRecExpr>(S);
           });
  });
}
