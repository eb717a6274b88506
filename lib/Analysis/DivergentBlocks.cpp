//===- DivergentBlocks.cpp - Blocks that only some work-items execute -----===//

#include "Analysis/DivergentBlocks.h"
#include "Analysis/Uniformity.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether all work-items branch to the same successor. Operand 0 of the
/// terminator is its condition.
static bool isUniformBranch(const Instruction &End, const Uniformity &Values) {
  return End.getNumSuccessors() < 2 || Values.isUniform(End.getOperandUse(0));
}

SmallPtrSet<const BasicBlock *, 16> KGPU::findDivergentBlocks(Function &F) {
  const Uniformity Values(F, Uniformity::Dispatch);
  PostDominatorTree PostDominators(F);
  SmallPtrSet<const BasicBlock *, 16> Divergent;
  /// The blocks visited for each join, which is where a search stops. An outer
  /// branch has a later join, so its search has to pass the join of an inner
  /// one.
  DenseMap<const BasicBlock *, SmallPtrSet<const BasicBlock *, 8>> Reached;
  for (const BasicBlock &Block : F) {
    if (isUniformBranch(*Block.getTerminator(), Values))
      continue;
    // The work-items reconverge at the immediate post-dominator.
    const DomTreeNode *Node = PostDominators.getNode(&Block);
    const BasicBlock *Join =
        Node && Node->getIDom() ? Node->getIDom()->getBlock() : nullptr;
    auto &Visited = Reached[Join];
    SmallVector<const BasicBlock *, 8> Work(successors(&Block));
    while (!Work.empty()) {
      const BasicBlock *Next = Work.pop_back_val();
      if (Next == Join || !Visited.insert(Next).second)
        continue;
      Divergent.insert(Next);
      append_range(Work, successors(Next));
    }
  }
  return Divergent;
}
