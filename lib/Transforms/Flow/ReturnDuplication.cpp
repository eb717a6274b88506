//===- ReturnDuplication.cpp - Duplicate returns into predecessors --------===//
//
// Replaces unconditional branches to a block that only returns with a return.
// Off by default (simplifycfg-dup-ret), since a single return makes shorter
// code.
//
//===----------------------------------------------------------------------===//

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
class ReturnDuplication : public FunctionPass {
public:
  static char ID;
  ReturnDuplication() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};
} // namespace

char ReturnDuplication::ID;
INITIALIZE_PASS(ReturnDuplication, "kgpu-return-duplication",
                "Duplicate returns", false, false)

FunctionPass *llvm::createReturnDuplicationPass() {
  return Enable ? new ReturnDuplication : nullptr;
}

bool ReturnDuplication::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  for (BasicBlock &End : make_early_inc_range(F)) {
    auto *Return = dyn_cast<ReturnInst>(End.getTerminator());
    if (!Return || End.getFirstNonPHIOrDbg() != Return)
      continue;
    for (BasicBlock *Pred : SmallVector<BasicBlock *, 8>(predecessors(&End)))
      if (const auto *Branch = dyn_cast<BranchInst>(Pred->getTerminator()))
        if (Branch->isUnconditional()) {
          FoldReturnIntoUncondBranch(Return, &End, Pred);
          Changed = true;
        }
    if (!End.isEntryBlock() && pred_empty(&End))
      DeleteDeadBlock(&End);
  }
  return Changed;
}
