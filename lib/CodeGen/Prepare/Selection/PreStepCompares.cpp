//===- PreStepCompares.cpp - Test loop exits before the increment ---------===//
//
// Most loops end with "i += k; if (i < n)". The branch waits for the
// comparison, and the comparison waits for the addition. In a short loop, no
// other instructions fill that time. This compares the old value of the
// induction variable, which is available from the start of the iteration, with
// n - k, so that the comparison doesn't depend on the addition:
//
//   %next = add i32 %i, 1             %done = icmp eq i32 %i, 99
//   %done = icmp eq i32 %next, 100    %next = add i32 %i, 1
//   br i1 %done, ...              =>  br i1 %done, ...
//
// For == and !=, n can also be a variable: n - k is then computed before the
// loop. For <, <=, > and >=, n has to be a constant, and neither the addition
// nor the subtraction may overflow.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Selection/PreStepCompares.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// In longer blocks, other instructions hide the latency of the comparison.
static constexpr unsigned MaxInstructions = 20;

/// Returns the limit with which the operand of \p Step has to be compared
/// instead of comparing its result with \p Limit, or null. For <, <=, > and >=,
/// \p Limit has to be a constant, and neither of the two additions may
/// overflow.
static Value *getLimitBeforeStep(ICmpInst::Predicate Comparison,
                                 const BinaryOperator &Step, Value *Limit,
                                 const LoopInfo &Loops) {
  const APInt &Increment = cast<ConstantInt>(Step.getOperand(1))->getValue();
  const bool IsEquality = ICmpInst::isEquality(Comparison);
  if (const auto *ConstLimit = dyn_cast<ConstantInt>(Limit)) {
    bool Wraps = false;
    const bool IsSigned = ICmpInst::isSigned(Comparison);
    const APInt NewLimit =
        IsSigned ? ConstLimit->getValue().ssub_ov(Increment, Wraps)
                 : ConstLimit->getValue().usub_ov(Increment, Wraps);
    const bool IsExact =
        IsSigned ? Step.hasNoSignedWrap() : Step.hasNoUnsignedWrap();
    return IsEquality || (IsExact && !Wraps)
               ? ConstantInt::get(Limit->getType(), NewLimit)
               : nullptr;
  }
  // The subtraction has to be outside of the loop.
  const Loop *L = IsEquality ? Loops.getLoopFor(Step.getParent()) : nullptr;
  BasicBlock *Preheader = L ? L->getLoopPredecessor() : nullptr;
  if (!Preheader || !L->isLoopInvariant(Limit))
    return nullptr;
  return BinaryOperator::CreateAdd(
      Limit, ConstantInt::get(Limit->getType(), -Increment), "",
      Preheader->getTerminator());
}

bool KGPU::compareBeforeStep(BasicBlock &Block, const LoopInfo &Loops) {
  const auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || !Branch->isConditional() ||
      Block.sizeWithoutDebug() > MaxInstructions)
    return false;
  auto *Compare = dyn_cast<ICmpInst>(Branch->getCondition());
  if (!Compare || !Compare->hasOneUse() || Compare->getParent() != &Block)
    return false;
  const auto IsStep = m_Add(m_Value(), m_ConstantInt());
  if (Compare->isEquality() && match(Compare->getOperand(1), IsStep))
    Compare->swapOperands();
  if (!match(Compare->getOperand(0), IsStep))
    return false;
  auto *Step = cast<BinaryOperator>(Compare->getOperand(0));
  if (Step->getParent() != &Block)
    return false;
  // Calls clobber the predicate register with the condition.
  for (const Instruction *I = Step; I != Branch; I = I->getNextNode())
    if (isa<CallBase>(I) && I->mayHaveSideEffects())
      return false;
  Value *Limit = getLimitBeforeStep(Compare->getPredicate(), *Step,
                                    Compare->getOperand(1), Loops);
  if (!Limit)
    return false;
  Compare->setOperand(0, Step->getOperand(0));
  Compare->setOperand(1, Limit);
  // If the old value has no later use, the increment can reuse its register.
  Compare->moveBefore(Step);
  return true;
}
