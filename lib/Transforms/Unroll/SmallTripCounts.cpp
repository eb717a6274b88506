//===- SmallTripCounts.cpp - Find small trip counts -----------------------===//

#include "Transforms/Unroll/SmallTripCounts.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/IRBuilder.h"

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

/// The trip count of a loop that ends when two induction variables meet; 0 if
/// that isn't constant.
static uint64_t countUntilMeeting(const Loop &L, ScalarEvolution &SE) {
  constexpr uint64_t MaxDistance = 1 << 16;
  const LatchCondition Condition(L, SE);
  const SCEVAddRecExpr *Low = Condition.Counter,
                       *High =
                           dyn_cast_or_null<SCEVAddRecExpr>(Condition.Limit);
  ICmpInst::Predicate Pred = Condition.Pred;
  if (ICmpInst::isGT(Pred) || ICmpInst::isGE(Pred)) {
    std::swap(Low, High);
    Pred = ICmpInst::getSwappedPredicate(Pred);
  }
  if (!Low || !High || High->getLoop() != Low->getLoop() || !High->isAffine() ||
      (!ICmpInst::isLT(Pred) && !ICmpInst::isLE(Pred)))
    return 0;
  // Each iteration compares the values after its step.
  const SCEV *Up = Low->getOperand(1),
             *Down = SE.getNegativeSCEV(High->getOperand(1)),
             *First = SE.getMinusSCEV(Low->getStart(), Up),
             *Last = SE.getAddExpr(High->getStart(), Down);
  const auto GetConstant = [](const SCEV *S) {
    const auto *Constant = dyn_cast<SCEVConstant>(S);
    return Constant ? Constant->getAPInt().getLimitedValue(MaxDistance)
                    : MaxDistance;
  };
  const uint64_t Steps[] = {GetConstant(Up), GetConstant(Down)},
                 Distance = GetConstant(SE.getMinusSCEV(Last, First)),
                 Step = Steps[0] + Steps[1];
  if (Distance == MaxDistance || !Step ||
      !SE.isLoopEntryGuardedByCond(&L, ICmpInst::getNonStrictPredicate(Pred),
                                   First, Last))
    return 0;
  const uint64_t Iterations =
      ICmpInst::isLT(Pred) ? std::max<uint64_t>(divideCeil(Distance, Step), 1)
                           : Distance / Step + 1;
  // Neither variable leaves the range between the initial values, so they don't
  // wrap.
  return Iterations * std::max(Steps[0], Steps[1]) <= Distance ? Iterations : 0;
}

bool KGPU::makeTripCountConstant(const Loop &L, ScalarEvolution &SE) {
  BasicBlock *Latch = L.getExitingBlock();
  auto *Branch = Latch ? dyn_cast<BranchInst>(Latch->getTerminator()) : nullptr;
  if (!Branch || Latch != L.getLoopLatch() || !L.isLoopSimplifyForm() ||
      SE.getSmallConstantTripCount(&L))
    return false;
  const SCEV *Last = SE.getBackedgeTakenCount(&L);
  uint64_t Iterations = 0;
  if (isa<SCEVCouldNotCompute>(Last))
    Iterations = countUntilMeeting(L, SE);
  else if (const APInt *Count = SE.getUnsignedRange(Last).getSingleElement();
           Count && Count->isIntN(16))
    Iterations = Count->getZExtValue() + 1;
  if (!Iterations)
    return false;
  IRBuilder<> B(&L.getHeader()->front());
  PHINode *Done = B.CreatePHI(B.getInt32Ty(), 2);
  B.SetInsertPoint(Branch);
  Value *Next = B.CreateNUWAdd(Done, B.getInt32(1));
  Done->addIncoming(B.getInt32(0), L.getLoopPreheader());
  Done->addIncoming(Next, Latch);
  const bool ContinuesIfTrue = Branch->getSuccessor(0) == L.getHeader();
  Branch->setCondition(
      B.CreateICmp(ContinuesIfTrue ? CmpInst::ICMP_ULT : CmpInst::ICMP_UGE,
                   Next, B.getInt32(Iterations)));
  SE.forgetLoop(&L);
  return true;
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

/// Whether a loop without \p L has computed \p V. Looks through up to \p Depth
/// PHIs.
static bool isResultOfLoop(const Value &V, const Loop &L, const LoopInfo &Loops,
                           unsigned Depth = 3) {
  const auto *I = dyn_cast<Instruction>(&V);
  const Loop *Own = I ? Loops.getLoopFor(I->getParent()) : nullptr;
  if (Own && !Own->contains(&L))
    return true;
  const auto *Phi = dyn_cast_or_null<PHINode>(I);
  return Phi && Depth && any_of(Phi->incoming_values(), [&](const Value *In) {
           return isResultOfLoop(*In, L, Loops, Depth - 1);
         });
}

bool KGPU::isRemainderLoop(const Loop &L, const LoopInfo &Loops,
                           ScalarEvolution &SE) {
  return any_of(L.getHeader()->phis(), [&](PHINode &Phi) {
    return Phi.getType()->isIntegerTy() &&
           isResultOfLoop(*Phi.getIncomingValueForBlock(L.getLoopPreheader()),
                          L, Loops) &&
           isa<SCEVAddRecExpr>(SE.getSCEV(&Phi));
  });
}
