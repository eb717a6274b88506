//===- FoldConstantBranches.cpp - Fold constant branches ------------------===//
//
// Folds branches on constants, deletes unreachable blocks and merges the rest.
// Full unrolling makes thousands of copies of a loop's body, in which branches
// on the induction variable are constant. Later passes skip functions with
// thousands of blocks, even if only a single block would remain of them.
//
// Without this, a sorting network of 128 values takes four times as long to
// compile, and keeps all branches between its steps.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/Analysis/GlobalsModRef.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace {
class FoldConstantBranches : public FunctionPass {
public:
  static inline char ID = 0;
  FoldConstantBranches() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<GlobalsAAWrapperPass>();
  }
};
} // namespace

INITIALIZE_PASS(FoldConstantBranches, "kgpu-fold-constant-branches",
                "Fold constant branches", false, false)

FunctionPass *llvm::createFoldConstantBranchesPass() {
  return new FoldConstantBranches;
}

bool FoldConstantBranches::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  for (BasicBlock &Block : F)
    Changed |= ConstantFoldTerminator(&Block);
  Changed |= removeUnreachableBlocks(F);
  // In order, so that each instruction moves only once.
  for (BasicBlock *Block : SmallVector<BasicBlock *, 0>(make_pointer_range(F)))
    Changed |= MergeBlockIntoPredecessor(Block);
  // Incremental updates would take quadratic time.
  if (auto *Tree = getAnalysisIfAvailable<DominatorTreeWrapperPass>();
      Tree && Changed)
    Tree->getDomTree().recalculate(F);
  return Changed;
}
