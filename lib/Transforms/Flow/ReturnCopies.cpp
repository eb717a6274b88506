//===- ReturnCopies.cpp - A return for each path to it --------------------===//

#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

static cl::opt<bool> Enable("simplifycfg-dup-ret", cl::Hidden,
                            cl::desc("Duplicate return instructions into "
                                     "unconditional branches"));

namespace {
class ReturnCopies : public FunctionPass {
public:
  static char ID;
  ReturnCopies() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace

char ReturnCopies::ID;
INITIALIZE_PASS(ReturnCopies, "kgpu-return-copies", "Copy returns", false,
                false)

FunctionPass *llvm::createReturnCopiesPass() {
  return Enable ? new ReturnCopies : nullptr;
}

bool ReturnCopies::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  for (BasicBlock &End : make_early_inc_range(F)) {
    auto *Return = dyn_cast<ReturnInst>(End.getTerminator());
    if (!Return || End.getFirstNonPHIOrDbg() != Return)
      continue;
    for (BasicBlock *Before : SmallVector<BasicBlock *, 8>(predecessors(&End)))
      if (const auto *Branch = dyn_cast<BranchInst>(Before->getTerminator()))
        if (Branch->isUnconditional()) {
          FoldReturnIntoUncondBranch(Return, &End, Before);
          Changed = true;
        }
    if (!End.isEntryBlock() && pred_empty(&End))
      DeleteDeadBlock(&End);
  }
  return Changed;
}
