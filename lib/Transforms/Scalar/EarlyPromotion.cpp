//===- EarlyPromotion.cpp - Promote allocas before InstCombine (mem2reg) --===//
//
// Promotes some private variables to registers before InstCombine runs, and
// leaves the others to a later pass:
//
// - Variables with at most one store are usually promoted here. Otherwise,
//   InstCombine would visit each of their accesses again and again, and could
//   only fold their values within a block.
// - Variables with several stores can become PHIs in loops and after branches.
//   They are promoted after InstCombine, which can fold casts into loads and
//   stores, but hardly into PHIs.
// - In large functions, both kinds are promoted here: these folds aren't worth
//   the compile time.
//
// Without this, real programs run 0.4 % longer, and a matrix-vector product
// runs 2.6 times as long.
//
//===----------------------------------------------------------------------===//

#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/DIBuilder.h"
#include "llvm/IR/DebugInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/InitializePasses.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"
#include "llvm/Transforms/Utils/SSAUpdater.h"

using namespace llvm;

namespace {
class EarlyPromotion : public FunctionPass {
public:
  static char ID;
  EarlyPromotion() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<DominatorTreeWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char EarlyPromotion::ID;
INITIALIZE_PASS_BEGIN(EarlyPromotion, "kgpu-early-promotion",
                      "Promote allocas before InstCombine", false, false)
INITIALIZE_PASS_DEPENDENCY(AssumptionCacheTracker)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(EarlyPromotion, "kgpu-early-promotion",
                    "Promote allocas before InstCombine", false, false)

FunctionPass *llvm::createEarlyPromotionPass() { return new EarlyPromotion; }

static bool hasAtMostOneStore(const AllocaInst &Variable) {
  return count_if(Variable.users(),
                  [](const User *U) { return isa<StoreInst>(U); }) <= 1;
}

/// Whether a load of \p Variable is only used by a PHI, as in c ? x : 0. If x
/// were promoted, InstCombine would sink its computation into that side of the
/// branch, which would then seem too expensive for if-conversion.
static bool isLoadedForPhi(const AllocaInst &Variable) {
  return any_of(Variable.users(), [](const User *U) {
    return isa<LoadInst>(U) && U->hasOneUse() && isa<PHINode>(U->user_back());
  });
}

//===----------------------------------------------------------------------===//
// Variables with short live ranges
//===----------------------------------------------------------------------===//

/// Returns the blocks that load \p Variable before they store to it.
static SmallVector<const BasicBlock *, 16>
findExposedLoads(const AllocaInst &Variable) {
  MapVector<const BasicBlock *, const Instruction *> First;
  for (const User *U : Variable.users())
    if (isa<LoadInst, StoreInst>(U)) {
      const auto &I = *cast<Instruction>(U);
      const Instruction *&Known = First[I.getParent()];
      if (!Known || I.comesBefore(Known))
        Known = &I;
    }
  SmallVector<const BasicBlock *, 16> Blocks;
  for (const auto &[Block, Access] : First)
    if (isa<LoadInst>(Access))
      Blocks.push_back(Block);
  return Blocks;
}

/// Whether \p Variable is live into few blocks, like the induction variable of
/// one loop among thousands.
static bool isShortLived(const AllocaInst &Variable) {
  constexpr unsigned MaxBlocks = 64;
  SmallPtrSet<const BasicBlock *, 16> DefBlocks;
  for (const User *U : Variable.users())
    if (const auto *Store = dyn_cast<StoreInst>(U))
      DefBlocks.insert(Store->getParent());
  SmallVector<const BasicBlock *, 16> Worklist = findExposedLoads(Variable);
  SmallPtrSet<const BasicBlock *, 16> LiveIn(Worklist.begin(), Worklist.end());
  while (!Worklist.empty() && LiveIn.size() <= MaxBlocks)
    for (const BasicBlock *Pred : predecessors(Worklist.pop_back_val()))
      if (!DefBlocks.count(Pred) && LiveIn.insert(Pred).second)
        Worklist.push_back(Pred);
  return LiveIn.size() <= MaxBlocks;
}

namespace {
/// Promotes one variable, and describes its values for debuggers.
class ShortLivedPromoter : public LoadAndStorePromoter {
public:
  ShortLivedPromoter(AllocaInst &Variable,
                     ArrayRef<const Instruction *> Accesses, SSAUpdater &SSA)
      : LoadAndStorePromoter(Accesses, SSA), Variable(Variable),
        Declarations(FindDbgAddrUses(&Variable)),
        Debug(*Variable.getModule(), /*AllowUnresolved=*/false) {}

  bool isInstInList(Instruction *I,
                    const SmallVectorImpl<Instruction *> &) const override {
    return getLoadStorePointerOperand(I) == &Variable;
  }
  void updateDebugInfo(Instruction *I) const override {
    if (auto *Store = dyn_cast<StoreInst>(I))
      describe(*Store);
  }
  template <typename T> void describe(T &Writer) const {
    for (DbgVariableIntrinsic *Declaration : Declarations)
      ConvertDebugDeclareToDebugValue(Declaration, &Writer, Debug);
  }
  void removeDeclarations() {
    for (DbgVariableIntrinsic *Declaration : Declarations)
      Declaration->eraseFromParent();
  }

private:
  const AllocaInst &Variable;
  const TinyPtrVector<DbgVariableIntrinsic *> Declarations;
  mutable DIBuilder Debug;
};
} // namespace

/// Replaces all loads and stores. The alloca and its lifetime markers remain.
static void promoteShortLived(AllocaInst &Variable) {
  SmallVector<Instruction *, 16> Accesses;
  for (User *U : Variable.users())
    if (isa<LoadInst, StoreInst>(U))
      Accesses.push_back(cast<Instruction>(U));
  SmallVector<PHINode *, 4> Phis;
  SSAUpdater SSA(&Phis);
  ShortLivedPromoter Promoter(Variable, Accesses, SSA);
  Promoter.run(Accesses);
  for (PHINode *Phi : Phis)
    Promoter.describe(*Phi);
  Promoter.removeDeclarations();
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

bool EarlyPromotion::runOnFunction(Function &F) {
  // Also concerns the InstCombine that follows.
  if (F.size() > 1)
    F.addFnAttr(KGPU::Mark::KeepsLoads);
  constexpr unsigned Large = 1000; ///< In instructions.
  constexpr unsigned ManyBlocks = 1000;
  const bool IsLarge = F.getInstructionCount() > Large;
  SmallVector<AllocaInst *, 32> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I))
      if (isAllocaPromotable(Variable) &&
          (IsLarge ||
           (hasAtMostOneStore(*Variable) && !isLoadedForPhi(*Variable))))
        Variables.push_back(Variable);
  if (Variables.empty())
    return false;
  // PromoteMemToReg visits all blocks that a store dominates, for each
  // variable. With thousands of both that takes long, so variables that are
  // live in few blocks are promoted first, by SSAUpdater.
  if (hasNItemsOrMore(F, ManyBlocks))
    for (AllocaInst *Variable : Variables)
      if (!hasAtMostOneStore(*Variable) && isShortLived(*Variable))
        promoteShortLived(*Variable);
  PromoteMemToReg(Variables,
                  getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                  &getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F));
  return true;
}
