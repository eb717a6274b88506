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

bool KGPU::hasCommonSuccessors(const BranchInst &Branch) {
  const BranchInst *Next[2];
  for (const unsigned Path : {0, 1}) {
    const BasicBlock *Succ = Branch.getSuccessor(Path);
    Next[Path] = dyn_cast<BranchInst>(Succ->getTerminator());
    if (Succ->getSinglePredecessor() != Branch.getParent() ||
        !Succ->phis().empty() || !Next[Path] || !Next[Path]->isConditional())
      return false;
  }
  const BasicBlock *A = Next[0]->getSuccessor(0), *B = Next[0]->getSuccessor(1);
  return A != B && is_contained(Next[1]->successors(), A) &&
         is_contained(Next[1]->successors(), B);
}

void KGPU::mergePaths(BranchInst &Branch, DomTreeUpdater &DTU) {
  BasicBlock *Block = Branch.getParent(),
             *Paths[] = {Branch.getSuccessor(0), Branch.getSuccessor(1)};
  auto *Last = cast<BranchInst>(Paths[0]->getTerminator());
  BasicBlock *Succs[] = {Last->getSuccessor(0), Last->getSuccessor(1)};
  for (BasicBlock *Path : Paths)
    hoistAllInstructionsInto(Block, &Branch, Path);
  IRBuilder<> B(&Branch);
  const auto Select = [&](Value *First, Value *Second) {
    return First == Second
               ? First
               : B.CreateSelect(Branch.getCondition(), First, Second);
  };
  for (BasicBlock *Succ : Succs)
    for (PHINode &Phi : Succ->phis())
      Phi.addIncoming(Select(Phi.getIncomingValueForBlock(Paths[0]),
                             Phi.getIncomingValueForBlock(Paths[1])),
                      Block);
  auto *Other = cast<BranchInst>(Paths[1]->getTerminator());
  Branch.setCondition(
      Select(Last->getCondition(), createCondition(B, *Other, Succs[0])));
  for (const unsigned Path : {0, 1})
    Branch.setSuccessor(Path, Succs[Path]);
  DTU.applyUpdates({{DominatorTree::Insert, Block, Succs[0]},
                    {DominatorTree::Insert, Block, Succs[1]},
                    {DominatorTree::Delete, Block, Paths[0]},
                    {DominatorTree::Delete, Block, Paths[1]}});
  for (BasicBlock *Path : Paths)
    DeleteDeadBlock(Path, &DTU);
}
