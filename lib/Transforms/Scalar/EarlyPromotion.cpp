//===- EarlyPromotion.cpp - Variables that leave memory first (mem2reg) ---===//
//
// Instruction combining looks at every access of a variable in memory again and
// again. Variables that are written once are moved to registers before it. It
// folds more while the others are in memory, where loops and branches do not
// hide their types behind phis.
//
// Without this, real programs take 0.4 % longer, and a product of a matrix and
// a vector 2.6 times as long.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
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
    AU.setPreservesCFG();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char EarlyPromotion::ID;
INITIALIZE_PASS_BEGIN(EarlyPromotion, "kgpu-early-promotion",
                      "Variables that leave memory first", false, false)
INITIALIZE_PASS_DEPENDENCY(AssumptionCacheTracker)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(EarlyPromotion, "kgpu-early-promotion",
                    "Variables that leave memory first", false, false)

FunctionPass *llvm::createEarlyPromotionPass() { return new EarlyPromotion; }

static bool isWrittenOnce(const AllocaInst &Variable) {
  return count_if(Variable.users(),
                  [](const User *U) { return isa<StoreInst>(U); }) <= 1;
}

/// Whether an arm of a condition only reads \p Variable. In a register, what it
/// holds would be loaded or computed in that arm, not in front of the branch,
/// which then seems worth to stay.
static bool isChosen(const AllocaInst &Variable) {
  return any_of(Variable.users(), [](const User *U) {
    return isa<LoadInst>(U) && U->hasOneUse() && isa<PHINode>(U->user_back());
  });
}

//===----------------------------------------------------------------------===//
// Variables of a few blocks
//===----------------------------------------------------------------------===//

/// The blocks that read \p Variable before they write it.
static SmallVector<const BasicBlock *, 16>
findReaders(const AllocaInst &Variable) {
  MapVector<const BasicBlock *, const Instruction *> First;
  for (const User *U : Variable.users())
    if (isa<LoadInst, StoreInst>(U)) {
      const auto &I = *cast<Instruction>(U);
      const Instruction *&Known = First[I.getParent()];
      if (!Known || I.comesBefore(Known))
        Known = &I;
    }
  SmallVector<const BasicBlock *, 16> Readers;
  for (const auto &[Block, Access] : First)
    if (isa<LoadInst>(Access))
      Readers.push_back(Block);
  return Readers;
}

/// Whether only a few blocks lie between the writes of \p Variable and the
/// reads, as with the counter of one loop among thousands.
static bool isShortLived(const AllocaInst &Variable) {
  constexpr unsigned MostBlocks = 64;
  SmallPtrSet<const BasicBlock *, 16> Writers;
  for (const User *U : Variable.users())
    if (const auto *Store = dyn_cast<StoreInst>(U))
      Writers.insert(Store->getParent());
  SmallVector<const BasicBlock *, 16> Open = findReaders(Variable);
  SmallPtrSet<const BasicBlock *, 16> Life(Open.begin(), Open.end());
  while (!Open.empty() && Life.size() <= MostBlocks)
    for (const BasicBlock *Before : predecessors(Open.pop_back_val()))
      if (!Writers.count(Before) && Life.insert(Before).second)
        Open.push_back(Before);
  return Life.size() <= MostBlocks;
}

namespace {
/// Tells debuggers about each value that takes the place of a variable.
class ShortLivedVariable : public LoadAndStorePromoter {
public:
  ShortLivedVariable(AllocaInst &Variable,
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

/// Leaves nothing but the variable itself, and where its life begins and ends.
static void promoteShortLived(AllocaInst &Variable) {
  SmallVector<Instruction *, 16> Accesses;
  for (User *U : Variable.users())
    if (isa<LoadInst, StoreInst>(U))
      Accesses.push_back(cast<Instruction>(U));
  SmallVector<PHINode *, 4> Phis;
  SSAUpdater SSA(&Phis);
  ShortLivedVariable Promoter(Variable, Accesses, SSA);
  Promoter.run(Accesses);
  for (PHINode *Phi : Phis)
    Promoter.describe(*Phi);
  Promoter.removeDeclarations();
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

bool EarlyPromotion::runOnFunction(Function &F) {
  constexpr unsigned Large = 1000; ///< instructions
  constexpr unsigned ManyBlocks = 1000;
  const bool IsLarge = F.getInstructionCount() > Large;
  SmallVector<AllocaInst *, 32> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I))
      if (isAllocaPromotable(Variable) &&
          (IsLarge || (isWrittenOnce(*Variable) && !isChosen(*Variable))))
        Variables.push_back(Variable);
  if (Variables.empty())
    return false;
  // LLVM looks at all blocks that a write dominates, for each variable. Where
  // there are thousands of both, those that need less go first.
  if (hasNItemsOrMore(F, ManyBlocks))
    for (AllocaInst *Variable : Variables)
      if (!isWrittenOnce(*Variable) && isShortLived(*Variable))
        promoteShortLived(*Variable);
  PromoteMemToReg(Variables,
                  getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                  &getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F));
  return true;
}
