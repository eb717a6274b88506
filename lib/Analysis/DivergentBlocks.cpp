//===- DivergentBlocks.cpp - Where work-items diverge ---------------------===//

#include "Analysis/DivergentBlocks.h"
#include "Analysis/Uniformity.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether all go to the same block from \p End, which reads its condition
/// first.
static bool goTogether(const Instruction &End, const Uniformity &Values) {
  return End.getNumSuccessors() < 2 || Values.isUniform(End.getOperandUse(0));
}

SmallPtrSet<const BasicBlock *, 16> KGPU::findDivergentBlocks(Function &F) {
  const Uniformity Values(F, Uniformity::Dispatch);
  PostDominatorTree PostDominators(F);
  SmallPtrSet<const BasicBlock *, 16> Divergent;
  /// By the block where all meet again. Work-items that part in an outer loop
  /// run on where those from an inner one have met.
  DenseMap<const BasicBlock *, SmallPtrSet<const BasicBlock *, 8>> Reached;
  for (const BasicBlock &Block : F) {
    if (goTogether(*Block.getTerminator(), Values))
      continue;
    // All meet again where every path leads.
    const DomTreeNode *Node = PostDominators.getNode(&Block);
    const BasicBlock *Meeting =
        Node && Node->getIDom() ? Node->getIDom()->getBlock() : nullptr;
    auto &Known = Reached[Meeting];
    SmallVector<const BasicBlock *, 8> Work(successors(&Block));
    while (!Work.empty()) {
      const BasicBlock *Next = Work.pop_back_val();
      if (Next == Meeting || !Known.insert(Next).second)
        continue;
      Divergent.insert(Next);
      append_range(Work, successors(Next));
    }
  }
  return Divergent;
}
