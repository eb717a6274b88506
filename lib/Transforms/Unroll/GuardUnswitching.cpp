//===- GuardUnswitching.cpp - Remove border tests from loops --------------===//
//
// Copies loops whose tests a wave usually passes with all of its lanes, such as
// those that keep a tile within a matrix. One copy executes without the tests:
//
//   for (k = 0; k < n; k++) {            if (all lanes: x < w && x + 1 < w)
//     if (x < w)                           for (k = 0; k < n; k++) {
//       s += a[k * w + x];                   s += a[k * w + x];
//     if (x + 1 < w)                  =>     t += a[k * w + x + 1];
//       t += a[k * w + x + 1];             }
//   }                                    else
//                                          the loop as it was
//
// Without branches, the loads of an iteration can be merged, and are pending
// together. The loop is also unrolled then, if it is short. Waves at the border
// don't execute both copies.
//
// Without this, products of matrices with border tests run up to 4.8 times as
// long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/CostModel.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/KernelQueries.h"
#include "Passes.h"
#include "Transforms/Flow/LoopUnswitching.h"
#include "Transforms/Unroll/PartialUnrolling.h"
#include "Transforms/Unroll/SmallTripCounts.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace {
class GuardUnswitching : public FunctionPass {
public:
  static char ID;
  GuardUnswitching() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    KGPU::addUnrollAnalyses(AU);
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
};
} // namespace

char GuardUnswitching::ID;
INITIALIZE_PASS(GuardUnswitching, "kgpu-guard-unswitching",
                "Unswitch loops whose code is guarded", false, false)

FunctionPass *llvm::createGuardUnswitchingPass() {
  return new GuardUnswitching;
}

/// The loop-invariant condition of \p Branch under which it executes a block
/// that it would skip otherwise, and whether it has to be true.
static Optional<std::pair<Value *, bool>> getGuard(const BranchInst &Branch,
                                                   const Loop &L) {
  if (!Branch.isConditional() || isa<Constant>(Branch.getCondition()) ||
      !L.isLoopInvariant(Branch.getCondition()))
    return None;
  for (const unsigned N : {0, 1}) {
    const BasicBlock *Arm = Branch.getSuccessor(N);
    if (Arm->getSinglePredecessor() &&
        Arm->getSingleSuccessor() == Branch.getSuccessor(1 - N))
      return std::make_pair(Branch.getCondition(), N == 0);
  }
  return None;
}

/// Finds the conditions that guard blocks of \p L, with the results for which
/// these execute. Returns an empty list if \p L can't be copied, or is too
/// long.
static SmallMapVector<Value *, bool, 8> findGuards(const Loop &L) {
  constexpr unsigned MaxSize = 200;
  SmallMapVector<Value *, bool, 8> Guards;
  unsigned Size = 0;
  for (const BasicBlock *Block : L.blocks()) {
    for (const Instruction &I : *Block) {
      const auto *Call = dyn_cast<CallBase>(&I);
      if (++Size > MaxSize ||
          (Call && (Call->isConvergent() || Call->cannotDuplicate())))
        return {};
    }
    const auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    const auto Guard = Branch ? getGuard(*Branch, L) : None;
    if (Guard && Guards.insert(*Guard).first->second != Guard->second)
      return {};
  }
  return Guards;
}

/// Folds the branches of \p L on constants, and merges its blocks.
static void mergeBlocks(Loop &L, LoopInfo &Loops, DominatorTree &Tree) {
  DomTreeUpdater Updater(Tree, DomTreeUpdater::UpdateStrategy::Eager);
  const SmallVector<BasicBlock *, 8> Blocks(L.blocks());
  for (BasicBlock *Block : Blocks)
    ConstantFoldTerminator(Block, /*DeleteDeadConditions=*/false,
                           /*TLI=*/nullptr, &Updater);
  for (BasicBlock *Block : Blocks)
    if (Block != L.getHeader())
      MergeBlockIntoPredecessor(Block, &Updater, &Loops);
}

bool GuardUnswitching::runOnFunction(Function &F) {
  // The copy of a loop with a single guard would often be empty.
  constexpr unsigned MinGuards = 2, MaxUnrollFactor = 4;
  if (skipFunction(F) || !KGPU::isOpenclKernelFunction(F))
    return false;
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  for (Loop *L : Loops.getLoopsInPreorder()) {
    if (!L->isInnermost() || !L->isLoopSimplifyForm())
      continue;
    const auto Guards = findGuards(*L);
    if (Guards.size() < MinGuards || KGPU::isRemainderLoop(*L, Loops, SE))
      continue;
    formLCSSARecursively(*L, Tree, &Loops, /*SE=*/nullptr);
    IRBuilder<> B(L->getLoopPreheader()->getTerminator());
    Value *All = B.getTrue();
    // Some conditions may be poison where the loop wouldn't test them.
    for (const auto &[Condition, Result] : Guards) {
      Value *Tested = B.CreateFreeze(Condition);
      All = B.CreateAnd(All, Result ? Tested : B.CreateNot(Tested));
    }
    Function *Vote =
        KGPU::getDeclaration(F.getParent(), Intrinsic::kgpu_subgroup_ball);
    KGPU::unswitchLoop(*L, *B.CreateCall(Vote, All), Loops, Tree);
    for (const auto &[Condition, Result] : Guards)
      KGPU::replaceInLoop(*Condition, Result, *L);
    mergeBlocks(*L, Loops, Tree);
    // The unroller has run before: it would have had to copy the branches.
    SE.forgetAllLoops();
    if (const unsigned Copies = KGPU::getLatencyUnrollFactor(
            *L, SE, KGPU::FullUnrollThreshold, MaxUnrollFactor))
      KGPU::unrollWithRemainder(*L, Copies, *this);
    Changed = true;
  }
  return Changed;
}
