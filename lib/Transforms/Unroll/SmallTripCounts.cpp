//===- SmallTripCounts.cpp - Find small maximum trip counts ---------------===//

#include "Transforms/Unroll/SmallTripCounts.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace {
/// The comparison in the latch that has to hold for another iteration.
struct LatchCondition {
  const SCEVAddRecExpr *Counter = nullptr;
  ICmpInst::Predicate Pred = ICmpInst::BAD_ICMP_PREDICATE;
  const SCEV *Limit = nullptr;

  LatchCondition(const Loop &L, ScalarEvolution &SE);
  /// The operands of a minimum or maximum as limit, the first of which ends the
  /// loop; empty for a single limit.
  iterator_range<const SCEV *const *> getLimits() const;
};
} // namespace

LatchCondition::LatchCondition(const Loop &L, ScalarEvolution &SE) {
  const BasicBlock *Latch = L.getLoopLatch();
  const auto *Branch =
      Latch ? dyn_cast<BranchInst>(Latch->getTerminator()) : nullptr;
  const auto *Compare = Branch && Branch->isConditional()
                            ? dyn_cast<ICmpInst>(Branch->getCondition())
                            : nullptr;
  if (!Compare || !SE.isSCEVable(Compare->getOperand(0)->getType()))
    return;
  Pred = L.contains(Branch->getSuccessor(0)) ? Compare->getPredicate()
                                             : Compare->getInversePredicate();
  const SCEV *Left = SE.getSCEV(Compare->getOperand(0));
  Limit = SE.getSCEV(Compare->getOperand(1));
  if (!isa<SCEVAddRecExpr>(Left)) {
    std::swap(Left, Limit);
    Pred = ICmpInst::getSwappedPredicate(Pred);
  }
  Counter = dyn_cast<SCEVAddRecExpr>(Left);
  if (Counter && (Counter->getLoop() != &L || !Counter->isAffine()))
    Counter = nullptr;
}

iterator_range<const SCEV *const *> LatchCondition::getLimits() const {
  const auto GetExprKind = [this] {
    switch (Pred) {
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
  const auto *MinMax = dyn_cast_or_null<SCEVMinMaxExpr>(Limit);
  return Counter && MinMax && MinMax->getSCEVType() == GetExprKind()
             ? MinMax->operands()
             : iterator_range<const SCEV *const *>(nullptr, nullptr);
}

unsigned KGPU::getMaxTripCount(const Loop &L, ScalarEvolution &SE) {
  unsigned Max = SE.getSmallConstantMaxTripCount(&L);
  const LatchCondition Condition(L, SE);
  for (const SCEV *Limit : Condition.getLimits()) {
    const auto *Range = dyn_cast<SCEVConstant>(
        SE.getMinusSCEV(Limit, Condition.Counter->getStart()));
    const auto *Step =
        dyn_cast<SCEVConstant>(Condition.Counter->getStepRecurrence(SE));
    // An induction variable that skips the limit may wrap around.
    if (!Range || !Step || Step->isZero() ||
        !Range->getAPInt().srem(Step->getAPInt()).isZero())
      continue;
    const APInt Iterations = Range->getAPInt().sdiv(Step->getAPInt());
    if (Iterations.isNonNegative() && Iterations.ult(Max ? Max : ~0u))
      Max = Iterations.getZExtValue() + 1;
  }
  return Max;
}

bool KGPU::hasSeveralLimits(const Loop &L, ScalarEvolution &SE) {
  return !LatchCondition(L, SE).getLimits().empty();
}

bool KGPU::iteratesOverTile(const Loop &L, ScalarEvolution &SE) {
  const LatchCondition Condition(L, SE);
  return any_of(Condition.getLimits(), [&](const SCEV *Limit) {
    const SCEV *Range = SE.getMinusSCEV(Limit, Condition.Counter->getStart());
    // Pointers into different objects have no difference.
    return !isa<SCEVCouldNotCompute>(Range) &&
           !SCEVExprContains(Range, [](const SCEV *S) {
             return isa<SCEVMinMaxExpr, SCEVAddRecExpr>(S);
           });
  });
}
