//===- EarlyLoopTests.cpp - Tests that don't wait for a counter -----------===//
//
// The stock strength reduction lets the branch at the end of a loop compare the
// counter's next value. The comparison then waits for the addition, and the
// branch for the comparison. Loops with atomics are mostly short, and have
// nothing to do meanwhile: there, a second counter that is one step ahead costs
// less.
//
// It only does so where it sees a comparison, and does not see it behind a
// `freeze`.
//
//===----------------------------------------------------------------------===//

#include "Transforms/Flow/EarlyLoopTests.h"
#include "IR/Rewrite/LoopGates.h"
#include "Passes.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {

class EarlyLoopTests : public FunctionPass {
public:
  static char ID;
  EarlyLoopTests() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

char EarlyLoopTests::ID;
INITIALIZE_PASS(EarlyLoopTests, "kgpu-early-loop-tests",
                "Tests that don't wait for a counter", false, false)

FunctionPass *llvm::createEarlyLoopTestsPass() { return new EarlyLoopTests; }

bool EarlyLoopTests::runOnFunction(Function &F) {
  bool Changed = false;
  for (CallInst *Gate : KGPU::findLoopGates(F)) {
    auto *Branch = dyn_cast<BranchInst>(Gate->getParent()->getTerminator());
    if (!Branch || !Branch->isConditional() ||
        !isa<ICmpInst>(Branch->getCondition()))
      continue;
    Branch->setCondition(new FreezeInst(Branch->getCondition(), "", Branch));
    Changed = true;
  }
  return Changed;
}
