//===- CommonCodeHoisting.cpp - Hoist common code of successive branches --===//
//
// Computes arithmetic that several blocks have in common only once, in their
// nearest common dominator. Successive loops and branches often compute the
// same address:
//
//   if (a) { x = g * n; ... }         x = g * n;
//   if (b) { y = g * n; ... }    ->   if (a) { ... }
//                                     if (b) { ... }
//
// A lane that takes neither branch executes the hoisted instruction in vain.
// Instructions are only merged if one of their blocks can be reached from the
// other one. Outside of loops, those on the two sides of the same `if` can't:
// the machine code pass VectorSafeCSE.cpp can merge them.
//
// Without this, real programs run 0.5 % longer, and a matrix-vector product
// runs a third longer.
//
//===----------------------------------------------------------------------===//

#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
  }

private:
  bool merge(Instruction &First, Instruction &Second);

  DominatorTree *Dominators;
  LoopInfo *Loops;
};
} // namespace

char CommonCodeHoisting::ID;
INITIALIZE_PASS(CommonCodeHoisting, "kgpu-common-code-hoisting",
                "Hoist common subexpressions of branches", false, false)

FunctionPass *llvm::createCommonCodeHoistingPass() {
  return new CommonCodeHoisting;
}

/// Whether \p I is arithmetic that can be speculated and isn't free. An `and`
/// whose only use is a comparison is selected together with it.
static bool isCandidate(const Instruction &I) {
  return isa<BinaryOperator>(I) && isSafeToSpeculativelyExecute(&I) &&
         !(I.getOpcode() == Instruction::And && I.hasOneUse() &&
           isa<ICmpInst>(I.user_back()));
}

/// Replaces \p Second with \p First, which is hoisted if it doesn't dominate
/// \p Second. Returns false if that isn't legal or not profitable.
bool CommonCodeHoisting::merge(Instruction &First, Instruction &Second) {
  BasicBlock *From = First.getParent(), *To = Second.getParent();
  if (!Dominators->dominates(&First, &Second)) {
    BasicBlock *Common = Dominators->findNearestCommonDominator(From, To);
    Instruction *InsertPt = Common->getTerminator();
    const Loop *Around = Loops->getLoopFor(Common);
    if ((Around && !(Around->contains(From) && Around->contains(To))) ||
        !isPotentiallyReachable(From, To, nullptr, Dominators, Loops) ||
        !all_of(First.operand_values(), [&](const Value *Operand) {
          const auto *I = dyn_cast<Instruction>(Operand);
          return !I || Dominators->dominates(I, InsertPt);
        }))
      return false;
    First.moveBefore(InsertPt);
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
      if (!isCandidate(I))
        continue;
      Instruction *&Last =
          Known[{I.getOpcode(), I.getOperand(0), I.getOperand(1)}];
      if (Last && merge(*Last, I))
        Changed = true;
      else
        Last = &I;
    }
  return Changed;
}
