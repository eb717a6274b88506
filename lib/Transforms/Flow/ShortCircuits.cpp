//===- ShortCircuits.cpp - Merge branches with a common successor ---------===//

#include "Transforms/Flow/ShortCircuits.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

KGPU::ShortCircuit KGPU::findShortCircuit(const BranchInst &First,
                                          unsigned Index) {
  const BasicBlock *Block = First.getParent();
  BasicBlock *Next = First.getSuccessor(Index),
             *Shared = First.getSuccessor(1 - Index);
  auto *Second = dyn_cast<BranchInst>(Next->getTerminator());
  if (!Second || !Second->isConditional() || Next == Shared ||
      !is_contained(Second->successors(), Shared) ||
      Next->getSinglePredecessor() != Block || !Next->phis().empty())
    return {};
  BasicBlock *Other = Second->getSuccessor(Second->getSuccessor(0) == Shared);
  return Other == Shared ? ShortCircuit() : ShortCircuit{Second, Shared, Other};
}

/// The condition for \p Branch to go to \p Succ.
static Value *createCondition(IRBuilder<> &B, const BranchInst &Branch,
                              const BasicBlock *Succ) {
  return Branch.getSuccessor(0) == Succ ? Branch.getCondition()
                                        : B.CreateNot(Branch.getCondition());
}

void KGPU::mergeBranches(BranchInst &First, const ShortCircuit &Next,
                         DomTreeUpdater &DTU) {
  const auto &[Second, Shared, Other] = Next;
  BasicBlock *Block = First.getParent(), *Dead = Second->getParent();
  hoistAllInstructionsInto(Block, &First, Dead);
  IRBuilder<> B(&First);
  Value *Condition = createCondition(B, First, Shared);
  for (PHINode &Phi : Shared->phis()) {
    Value *Early = Phi.getIncomingValueForBlock(Block),
          *Late = Phi.getIncomingValueForBlock(Dead);
    if (Early != Late)
      Phi.setIncomingValueForBlock(Block,
                                   B.CreateSelect(Condition, Early, Late));
  }
  for (PHINode &Phi : Other->phis())
    Phi.addIncoming(Phi.getIncomingValueForBlock(Dead), Block);
  First.setCondition(
      B.CreateLogicalOr(Condition, createCondition(B, *Second, Shared)));
  First.setSuccessor(0, Shared);
  First.setSuccessor(1, Other);
  DTU.applyUpdates({{DominatorTree::Insert, Block, Other},
                    {DominatorTree::Delete, Block, Dead}});
  DeleteDeadBlock(Dead, &DTU);
}
