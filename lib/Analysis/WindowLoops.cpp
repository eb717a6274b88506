//===- WindowLoops.cpp - Trip counts of window loops ----------------------===//

#include "Analysis/WindowLoops.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
/// A variable plus a constant, which doesn't overflow.
struct Sum {
  const Value *Variable; ///< Null for a constant.
  int64_t Constant = 0;
};
} // namespace

static Sum matchSum(const Value &V, bool IsSigned) {
  const Value *X;
  const APInt *C;
  if (match(&V, m_APInt(C)))
    return {nullptr, IsSigned ? C->getSExtValue() : int64_t(C->getZExtValue())};
  if (IsSigned ? match(&V, m_NSWAdd(m_Value(X), m_APInt(C)))
               : match(&V, m_NUWAdd(m_Value(X), m_APInt(C))))
    return {X, IsSigned ? C->getSExtValue() : int64_t(C->getZExtValue())};
  return {&V};
}

KGPU::WindowLoop KGPU::matchWindowLoop(const Loop &L) {
  constexpr int64_t MaxTripCount = 64;
  BasicBlock *Header = L.getHeader(), *Before = L.getLoopPredecessor(),
             *Latch = L.getLoopLatch();
  const auto *Branch = dyn_cast<BranchInst>(Header->getTerminator());
  if (!Before || !Latch || !Branch || !Branch->isConditional() ||
      L.contains(Branch->getSuccessor(0)) ==
          L.contains(Branch->getSuccessor(1)))
    return {};
  // Earlier passes replace the counter of a single iteration with a flag.
  if (const auto *Flag = dyn_cast<PHINode>(Branch->getCondition());
      Flag && Flag->getParent() == Header)
    if (const auto *Next =
            dyn_cast<ConstantInt>(Flag->getIncomingValueForBlock(Latch)))
      return {nullptr, nullptr,
              !L.contains(Branch->getSuccessor(Next->isZero()))};
  auto *Test = dyn_cast<ICmpInst>(Branch->getCondition());
  auto *Counter = Test ? dyn_cast<PHINode>(Test->getOperand(0)) : nullptr;
  const APInt *Step;
  if (!Counter || Counter->getParent() != Header ||
      Counter->getType()->getIntegerBitWidth() > 32 ||
      !match(Counter->getIncomingValueForBlock(Latch),
             m_c_Add(m_Specific(Counter), m_APInt(Step))))
    return {};
  const auto *Next =
      cast<Instruction>(Counter->getIncomingValueForBlock(Latch));
  const bool IsSigned = Test->isSigned();
  if (Test->isRelational() &&
      !(IsSigned ? Next->hasNoSignedWrap() : Next->hasNoUnsignedWrap()))
    return {};
  const Sum First =
                matchSum(*Counter->getIncomingValueForBlock(Before), IsSigned),
            Limit = matchSum(*Test->getOperand(1), IsSigned);
  if (First.Variable != Limit.Variable)
    return {};
  const ICmpInst::Predicate Continues = L.contains(Branch->getSuccessor(0))
                                            ? Test->getPredicate()
                                            : Test->getInversePredicate();
  const int64_t By = Step->getSExtValue(),
                Difference = Limit.Constant - First.Constant;
  // InstCombine simplifies i < 1 to i == 0.
  if (Continues == ICmpInst::ICMP_EQ && Difference == 0 && By != 0)
    return {Test, Counter, 1, int(By)};
  // A counter that steps over its limit runs on until it wraps.
  if (Continues == ICmpInst::ICMP_EQ || By == 0 ||
      (Continues == ICmpInst::ICMP_NE && Difference % By != 0))
    return {};
  const bool IsUp =
      Continues == ICmpInst::ICMP_NE
          ? By > 0
          : ICmpInst::isLT(Continues) || ICmpInst::isLE(Continues);
  const int64_t Range =
      (IsUp ? Difference : -Difference) +
      (ICmpInst::isLE(Continues) || ICmpInst::isGE(Continues));
  if ((By > 0) != IsUp || Range <= 0 || Range > MaxTripCount * std::abs(By))
    return {};
  const int64_t TripCount = (Range + std::abs(By) - 1) / std::abs(By);
  return {Test, Counter, unsigned(TripCount), int(TripCount * By)};
}
