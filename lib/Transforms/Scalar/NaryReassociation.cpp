//===- NaryReassociation.cpp - LLVM's NaryReassociate for kept pipelines --===//
//
// Replaces LLVM's pass of this name, which keeps value handles on instructions
// of the last function until it runs again. Pipelines are reused for other
// programs, on other threads: these would change the use lists of the handles
// while the first thread changes or deletes its module.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/InitializePasses.h"
#include "llvm/Transforms/Scalar/NaryReassociate.h"

using namespace llvm;

namespace {
class NaryReassociation : public FunctionPass {
public:
  static inline char ID = 0;
  NaryReassociation() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addRequired<TargetLibraryInfoWrapperPass>();
    AU.addRequired<TargetTransformInfoWrapperPass>();
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<ScalarEvolutionWrapperPass>();
    AU.addPreserved<TargetLibraryInfoWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }

  bool runOnFunction(Function &F) override {
    return !skipFunction(F) &&
           NaryReassociatePass().runImpl(
               F, &getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F),
               &getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
               &getAnalysis<ScalarEvolutionWrapperPass>().getSE(),
               &getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
               &getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F));
  }
};
} // namespace

INITIALIZE_PASS_BEGIN(NaryReassociation, "nary-reassociate",
                      "Nary reassociation", false, false)
INITIALIZE_PASS_DEPENDENCY(AssumptionCacheTracker)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_DEPENDENCY(ScalarEvolutionWrapperPass)
INITIALIZE_PASS_DEPENDENCY(TargetLibraryInfoWrapperPass)
INITIALIZE_PASS_DEPENDENCY(TargetTransformInfoWrapperPass)
INITIALIZE_PASS_END(NaryReassociation, "nary-reassociate", "Nary reassociation",
                    false, false)

FunctionPass *llvm::createNaryReassociationPass() {
  return new NaryReassociation;
}
