//===- CommonCodeHoisting.cpp - Common subexpressions of several blocks ---===//
//
// Loops and branches that follow each other often compute the same address,
// each for itself:
//
//   if (a) { x = g * n; ... }
//   if (b) { y = g * n; ... }
//
// The first of them moves in front of the branches, and all others read it. A
// lane may compute it for nothing then, but only where it could have to do so
// twice before.
//
// Without this, real programs take 0.5 % longer, and a product of a matrix and
// a vector a third.
//
//===----------------------------------------------------------------------===//

#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/InitializePasses.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace {
class CommonCodeHoisting : public FunctionPass {
public:
  static char ID;
  CommonCodeHoisting() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.setPreservesCFG();
  }

private:
  bool share(Instruction &First, Instruction &Second);

  DominatorTree *Dominators;
  LoopInfo *Loops;
};
} // namespace

char CommonCodeHoisting::ID;
INITIALIZE_PASS(CommonCodeHoisting, "kgpu-common-code-hoisting",
                "What several blocks compute", false, false)

FunctionPass *llvm::createCommonCodeHoistingPass() {
  return new CommonCodeHoisting;
}

/// Whether \p I costs something. A test of bits is one instruction with the
/// comparison behind it.
static bool isOperation(const Instruction &I) {
  return isa<BinaryOperator>(I) && isSafeToSpeculativelyExecute(&I) &&
         !(I.getOpcode() == Instruction::And && I.hasOneUse() &&
           isa<ICmpInst>(I.user_back()));
}

/// Lets \p First serve in place of \p Second, which runs behind it or instead
/// of it. False if nobody would gain.
bool CommonCodeHoisting::share(Instruction &First, Instruction &Second) {
  BasicBlock *From = First.getParent(), *To = Second.getParent();
  if (!Dominators->dominates(&First, &Second)) {
    BasicBlock *Common = Dominators->findNearestCommonDominator(From, To);
    Instruction *Place = Common->getTerminator();
    const Loop *Around = Loops->getLoopFor(Common);
    if ((Around && !(Around->contains(From) && Around->contains(To))) ||
        !isPotentiallyReachable(From, To, nullptr, Dominators, Loops) ||
        !all_of(First.operand_values(), [&](const Value *Operand) {
          const auto *I = dyn_cast<Instruction>(Operand);
          return !I || Dominators->dominates(I, Place);
        }))
      return false;
    First.moveBefore(Place);
  }
  First.andIRFlags(&Second);
  Second.replaceAllUsesWith(&First);
  Second.eraseFromParent();
  return true;
}

bool CommonCodeHoisting::runOnFunction(Function &F) {
  BasicBlock *Main = KGPU::findMainCode(F);
  if (F.size() == 1 || !Main)
    return false;
  Dominators = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  using Operation = std::tuple<unsigned, Value *, Value *>;
  DenseMap<Operation, Instruction *> Known;
  bool Changed = false;
  for (BasicBlock *Block : ReversePostOrderTraversal<BasicBlock *>(Main))
    for (Instruction &I : make_early_inc_range(*Block)) {
      if (!isOperation(I))
        continue;
      Instruction *&Last =
          Known[{I.getOpcode(), I.getOperand(0), I.getOperand(1)}];
      if (Last && share(*Last, I))
        Changed = true;
      else
        Last = &I;
    }
  return Changed;
}
