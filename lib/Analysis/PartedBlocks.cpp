//===- PartedBlocks.cpp - Where work-items go different ways --------------===//

#include "Analysis/PartedBlocks.h"
#include "Analysis/DispatchValues.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

/// What decides about the next block.
static const Value *getCondition(const Instruction &End) {
  // Null stands for an end without a condition to examine: an unconditional branch, or anything
  // but a branch or switch.
  if (const auto *Branch = dyn_cast<BranchInst>(&End))
    return Branch->isConditional() ? Branch->getCondition() : nullptr;
  const auto *Switch = dyn_cast<SwitchInst>(&End);
  return Switch ? Switch->getCondition() : nullptr;
}

// Collects the blocks on the ways from a branch or switch to where these meet, if its condition is
// an instruction that findDispatchValues doesn't return.
SmallPtrSet<const BasicBlock *, 16> KGPU::findPartedBlocks(Function &F) {
  const SetVector<Instruction *> Shared = findDispatchValues(F);
  PostDominatorTree PostDominators(F);
  SmallPtrSet<const BasicBlock *, 16> Parted;
  for (const BasicBlock &Block : F) {
    const auto *Condition =
        dyn_cast_or_null<Instruction>(getCondition(*Block.getTerminator()));
    if (!Condition || Shared.contains(const_cast<Instruction *>(Condition)))
      continue;
    // All meet again where every way leads.
    const DomTreeNode *Node = PostDominators.getNode(&Block);
    // This is the immediate post-dominator. It is null if the ways only meet at the function's
    // exit, as with two returns; then the walk has no block to stop at.
    const BasicBlock *Meeting =
        Node && Node->getIDom() ? Node->getIDom()->getBlock() : nullptr;
    // If a block branches to B and C, which both go on to D, the walk takes B and C but stops
    // before D.
    SmallVector<const BasicBlock *, 8> Work(successors(&Block));
    while (!Work.empty()) {
      const BasicBlock *Next = Work.pop_back_val();
      if (Next != Meeting && Parted.insert(Next).second)
        append_range(Work, successors(Next));
    }
  }
  return Parted;
}
