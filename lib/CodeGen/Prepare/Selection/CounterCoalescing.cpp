//===- CounterCoalescing.cpp - One register for a loop's counter ----------===//
//
// What follows a loop may read a counter as it was before the last step. Then
// the counter and the sum need a register each, and a copy in every iteration.
// Going back by a step behind the loop costs one instruction.
//
//   loop:                            loop:
//     %i = phi [ 0 ], [ %next ]        %i = phi [ 0 ], [ %next ]
//     %next = add %i, 3                %next = add %i, 3
//     ...                        =>    ...
//   end:                             end:
//     ret %i                           %last = add %next, -3
//                                      ret %last
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Prepare/Selection/CounterCoalescing.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// The block behind a loop of one block, if nothing else leads there.
static BasicBlock *getExit(BasicBlock &Loop) {
  const auto *Branch = dyn_cast<BranchInst>(Loop.getTerminator());
  if (!Branch || !Branch->isConditional())
    return nullptr;
  BasicBlock *A = Branch->getSuccessor(0), *B = Branch->getSuccessor(1);
  BasicBlock *Exit = A == &Loop ? B : B == &Loop ? A : nullptr;
  return Exit && Exit->getSinglePredecessor() == &Loop ? Exit : nullptr;
}

static bool shareCounter(PHINode &Counter, BasicBlock &Exit) {
  BasicBlock &Loop = *Counter.getParent();
  auto *Step =
      dyn_cast<BinaryOperator>(Counter.getIncomingValueForBlock(&Loop));
  ConstantInt *Distance;
  if (!Step || Step->getParent() != &Loop ||
      !match(Step, m_Add(m_Specific(&Counter), m_ConstantInt(Distance))))
    return false;
  const auto IsBehind = [&](const Use &U) {
    return cast<Instruction>(U.getUser())->getParent() != &Loop;
  };
  if (none_of(Counter.uses(), IsBehind))
    return false;
  // Readers in the loop come before the step.
  for (const Instruction *I = Step; I != Loop.getTerminator();
       I = I->getNextNode())
    if (I != Step && is_contained(I->operands(), &Counter))
      return false;
  Value *Last = BinaryOperator::CreateAdd(
      Step, ConstantInt::get(Step->getType(), -Distance->getValue()),
      Counter.getName(), &*Exit.getFirstInsertionPt());
  Counter.replaceUsesWithIf(Last, IsBehind);
  return true;
}

bool KGPU::shareCounters(BasicBlock &Loop) {
  BasicBlock *Exit = getExit(Loop);
  if (!Exit)
    return false;
  // PHIs of a single value read it at the end of the loop, not behind it.
  bool Changed = FoldSingleEntryPHINodes(Exit);
  for (PHINode &Counter : Loop.phis())
    Changed |= shareCounter(Counter, *Exit);
  return Changed;
}
