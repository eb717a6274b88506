//===- PreStepCompares.cpp - Conditions that wait for less (critical path) ===//
//
// Loops end with "i += k; if (i < n)". The comparison waits for the sum, and
// the branch for the comparison, when all other work of a short loop is done.
// The number before the step is there from the start.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Selection/PreStepCompares.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Longer blocks have other work for the time in which the branch waits.
static constexpr unsigned MostInstructions = 20;

/// What the number before \p Step compares with as the sum does with \p Limit.
/// Null if one of the two subtractions may wrap around, or costs too much.
static Value *getEarlyLimit(ICmpInst::Predicate Comparison,
                            const BinaryOperator &Step, Value *Limit,
                            const LoopInfo &Loops) {
  const APInt &Distance = cast<ConstantInt>(Step.getOperand(1))->getValue();
  const bool IsEquality = ICmpInst::isEquality(Comparison);
  if (const auto *Number = dyn_cast<ConstantInt>(Limit)) {
    bool Wraps = false;
    const bool IsSigned = ICmpInst::isSigned(Comparison);
    const APInt Early = IsSigned ? Number->getValue().ssub_ov(Distance, Wraps)
                                 : Number->getValue().usub_ov(Distance, Wraps);
    const bool IsExact =
        IsSigned ? Step.hasNoSignedWrap() : Step.hasNoUnsignedWrap();
    return IsEquality || (IsExact && !Wraps)
               ? ConstantInt::get(Limit->getType(), Early)
               : nullptr;
  }
  // The subtraction goes in front of the loop.
  const Loop *Around =
      IsEquality ? Loops.getLoopFor(Step.getParent()) : nullptr;
  BasicBlock *Entry = Around ? Around->getLoopPredecessor() : nullptr;
  if (!Entry || !Around->isLoopInvariant(Limit))
    return nullptr;
  return BinaryOperator::CreateAdd(
      Limit, ConstantInt::get(Limit->getType(), -Distance), "",
      Entry->getTerminator());
}

bool KGPU::compareBeforeStep(BasicBlock &Block, const LoopInfo &Loops) {
  const auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || !Branch->isConditional() ||
      Block.sizeWithoutDebug() > MostInstructions)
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
  // Functions don't keep predicates.
  for (const Instruction *I = Step; I != Branch; I = I->getNextNode())
    if (isa<CallBase>(I) && I->mayHaveSideEffects())
      return false;
  Value *Limit = getEarlyLimit(Compare->getPredicate(), *Step,
                               Compare->getOperand(1), Loops);
  if (!Limit)
    return false;
  Compare->setOperand(0, Step->getOperand(0));
  Compare->setOperand(1, Limit);
  // The sum can take the register of the counter if nothing reads that later.
  Compare->moveBefore(Step);
  return true;
}
