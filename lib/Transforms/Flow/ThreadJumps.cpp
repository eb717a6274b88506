//===- ThreadJumps.cpp - Run JumpThreading without stale dominators -------===//
//
// LLVM's JumpThreading updates the dominator tree after all of its changes, but
// looks for loads that it can forward in between. Alias analysis would use the
// old tree: a new block has no node there, and counts as dominated by all
// conditions of the function.
//
//   if (i > 0)
//     out[1] = i;
//   ...
//   w[i] = v > 0 ? 0 : v; // in a new block, since the select became a branch
//   if (w[0] < 1)         // must load again: i may be 0
//
// This pass runs it with an alias analysis that doesn't use the tree.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/BlockFrequencyInfo.h"
#include "llvm/Analysis/BranchProbabilityInfo.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/GlobalsModRef.h"
#include "llvm/Analysis/LazyValueInfo.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Scalar/JumpThreading.h"

using namespace llvm;

namespace {
class ThreadJumps : public FunctionPass {
public:
  static char ID;
  ThreadJumps() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override;
  bool runOnFunction(Function &F) override;
};
} // namespace

char ThreadJumps::ID;
INITIALIZE_PASS_BEGIN(ThreadJumps, "kgpu-jump-threading", "Thread jumps", false,
                      false)
INITIALIZE_PASS_DEPENDENCY(LazyValueInfoWrapperPass)
INITIALIZE_PASS_END(ThreadJumps, "kgpu-jump-threading", "Thread jumps", false,
                    false)

FunctionPass *llvm::createThreadJumpsPass() { return new ThreadJumps; }

void ThreadJumps::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.addRequired<AssumptionCacheTracker>();
  AU.addRequired<DominatorTreeWrapperPass>();
  AU.addRequired<LazyValueInfoWrapperPass>();
  AU.addRequired<TargetLibraryInfoWrapperPass>();
  AU.addRequired<TargetTransformInfoWrapperPass>();
  getAAResultsAnalysisUsage(AU);
  AU.addPreserved<DominatorTreeWrapperPass>();
  AU.addPreserved<GlobalsAAWrapperPass>();
  AU.addPreserved<LazyValueInfoWrapperPass>();
}

bool ThreadJumps::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  BasicAAResult Basic = createLegacyPMBasicAAResult(*this, F);
  AAResults Aliases = createLegacyPMAAResults(*this, F, Basic);
  DomTreeUpdater Tree(getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                      DomTreeUpdater::UpdateStrategy::Lazy);
  return JumpThreadingPass().runImpl(
      F, &getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
      &getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F),
      &getAnalysis<LazyValueInfoWrapperPass>().getLVI(), &Aliases, &Tree,
      /*HasProfileData=*/false, /*BFI=*/nullptr, /*BPI=*/nullptr);
}
