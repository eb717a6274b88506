//===- CounterCoalescing.cpp - Avoid copies of induction variables --------===//
//
// Subtracts the increment from an induction variable after its loop, for uses
// of the value before the last increment. These uses would keep the old value
// alive, so that old and new value need a register each, and a copy in every
// iteration.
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

/// If \p Loop is a loop of one block, returns its exit block, unless that has
/// other predecessors. Otherwise returns null.
static BasicBlock *getExit(BasicBlock &Loop) {
  const auto *Branch = dyn_cast<BranchInst>(Loop.getTerminator());
  if (!Branch || !Branch->isConditional())
    return nullptr;
  BasicBlock *A = Branch->getSuccessor(0), *B = Branch->getSuccessor(1);
  BasicBlock *Exit = A == &Loop ? B : B == &Loop ? A : nullptr;
  return Exit && Exit->getSinglePredecessor() == &Loop ? Exit : nullptr;
}

static bool coalesceCounter(PHINode &Counter, BasicBlock &Exit) {
  BasicBlock &Loop = *Counter.getParent();
  auto *Step =
      dyn_cast<BinaryOperator>(Counter.getIncomingValueForBlock(&Loop));
  ConstantInt *Increment;
  if (!Step || Step->getParent() != &Loop ||
      !match(Step, m_Add(m_Specific(&Counter), m_ConstantInt(Increment))))
    return false;
  const auto IsOutside = [&](const Use &U) {
    return cast<Instruction>(U.getUser())->getParent() != &Loop;
  };
  if (none_of(Counter.uses(), IsOutside))
    return false;
  // Uses after the increment need a copy in any case.
  for (const Instruction *I = Step; I != Loop.getTerminator();
       I = I->getNextNode())
    if (I != Step && is_contained(I->operands(), &Counter))
      return false;
  Value *Last = BinaryOperator::CreateAdd(
      Step, ConstantInt::get(Step->getType(), -Increment->getValue()),
      Counter.getName(), &*Exit.getFirstInsertionPt());
  Counter.replaceUsesWithIf(Last, IsOutside);
  return true;
}

bool KGPU::coalesceCounters(BasicBlock &Loop) {
  BasicBlock *Exit = getExit(Loop);
  if (!Exit)
    return false;
  // A PHI node with a single incoming value uses it at the end of the loop,
  // where the new value isn't available.
  bool Changed = FoldSingleEntryPHINodes(Exit);
  for (PHINode &Counter : Loop.phis())
    Changed |= coalesceCounter(Counter, *Exit);
  return Changed;
}
