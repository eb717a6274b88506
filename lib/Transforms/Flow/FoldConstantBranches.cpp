//===- FoldConstantBranches.cpp - Branches with one way left --------------===//
//
// Where loops become thousands of copies of their bodies, branches that ask for
// the iteration have an answer. Passes that leave functions with thousands of
// blocks alone would leave these alone, though one straight block is left.
//
// Without this, a sorting network of 128 values compiles four times as long,
// and keeps every choice between its steps.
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
                "Remove branches with one way left", false, false)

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
  // Each block goes into all before it, so that every instruction moves once.
  for (BasicBlock *Block : SmallVector<BasicBlock *, 0>(make_pointer_range(F)))
    Changed |= MergeBlockIntoPredecessor(Block);
  // One update for each branch would take the square of their number.
  if (auto *Tree = getAnalysisIfAvailable<DominatorTreeWrapperPass>();
      Tree && Changed)
    Tree->getDomTree().recalculate(F);
  return Changed;
}
