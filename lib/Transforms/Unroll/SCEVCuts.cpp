//===- SCEVCuts.cpp - Counters that are made of many others ---------------===//
//
//   while (text[at] != ' ') at++;
//   at += gap;
//   while (text[at] != ' ') at++;
//   ...
//
// Scalar evolution writes the counter of each loop out with those of all loops
// before it, and the strength reduction of loops computes with that for every
// two of them: 32 such loops took 4 to 13 seconds. Nobody looks through a phi
// behind a loop that only passes on what the loop leaves. Other passes over
// loops ask for these phis, and the next common subexpression elimination
// removes them.
//
// A sum of many addends, as where rows of all lengths lie one behind the other,
// is tried with each addend in a register of its own: 64 rows took 30 seconds.
// It stands for one number to the loops behind it. So does the long sum that a
// hash of hundreds of steps adds the loop's counter to.
//
//===----------------------------------------------------------------------===//

#include "IR/SCEVSizes.h"
#include "Passes.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace {
class SCEVCuts : public FunctionPass {
public:
  static char ID;
  SCEVCuts() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addRequiredID(LoopSimplifyID);
    AU.addPreserved<ScalarEvolutionWrapperPass>();
    AU.addPreservedID(LoopSimplifyID);
    AU.setPreservesCFG();
  }
};
} // namespace

char SCEVCuts::ID;
INITIALIZE_PASS(SCEVCuts, "kgpu-scev-cuts",
                "Counters that are made of many others", false, false)

FunctionPass *llvm::createSCEVCutsPass() { return new SCEVCuts; }

/// Whether a counter of \p L is written out with those of about eight loops
/// before it: each adds itself, its step, and what stands between the two.
static bool continuesManyLoops(const Loop &L, ScalarEvolution &SE) {
  constexpr unsigned LongExpression = 32;
  return any_of(L.getHeader()->phis(), [&](PHINode &Phi) {
    return SE.isSCEVable(Phi.getType()) &&
           SE.getSCEV(&Phi)->getExpressionSize() > LongExpression;
  });
}

/// Whether \p L counts by \p I from one iteration to the next.
static bool isCounter(const Instruction &I, const Loop &L) {
  const auto IsInHeader = [&L](const User *U) {
    return isa<PHINode>(U) && cast<PHINode>(U)->getParent() == L.getHeader();
  };
  return IsInHeader(&I) || any_of(I.users(), IsInHeader);
}

static constexpr unsigned LongExpression = 16;

/// Within innermost loops a sum is tried in all groups of up to three addends.
static constexpr unsigned MostAddends = 8;

/// How many addends stand in \p Number, in its parts that a constant
/// multiplies, and in what it counts by. Ends soon after there are too many.
static unsigned countAddends(const SCEV *Number) {
  if (const auto *Product = dyn_cast<SCEVMulExpr>(Number))
    return isa<SCEVConstant>(Product->getOperand(0))
               ? countAddends(Product->getOperand(1))
               : 1;
  if (!isa<SCEVAddExpr, SCEVAddRecExpr>(Number))
    return 1;
  unsigned Sum = 0;
  for (const SCEV *Addend : cast<SCEVNAryExpr>(Number)->operands())
    if (Sum <= MostAddends)
      Sum += countAddends(Addend);
  return Sum;
}

/// Whether \p I, within \p L if there is a loop, is a number that would be
/// written out with many others. No other loop reads what an innermost one sums
/// up, but for what a long row of steps adds within one iteration.
static bool isLong(Instruction &I, const Loop *L, ScalarEvolution &SE) {
  if (!(I.getType()->isIntegerTy() || isa<GetElementPtrInst>(I)) ||
      !SE.isSCEVable(I.getType()) || I.isTerminator())
    return false;
  const SCEV *Number = SE.getSCEV(&I);
  if (L && L->isInnermost())
    return countAddends(Number) > MostAddends &&
           SCEVExprContains(Number, [](const SCEV *Part) {
             return isa<SCEVAddRecExpr>(Part);
           });
  if (L && isCounter(I, *L))
    return false;
  const auto *Counted = dyn_cast<SCEVAddRecExpr>(Number);
  return (Counted ? Counted->getStart() : Number)->getExpressionSize() >
         LongExpression;
}

/// The operands that make a number within the innermost loop \p L long. They
/// may have no counter in them, so that nothing has cut them before: a checksum
/// may take in the loop's counter in its last step.
static SmallVector<Use *, 4> findLongParts(Instruction &I, const Loop *L,
                                           ScalarEvolution &SE) {
  constexpr unsigned FewAddends = 4;
  SmallVector<Use *, 4> Parts;
  if (L && L->isInnermost())
    for (Use &U : I.operands())
      if (isa<Instruction>(U) && SE.isSCEVable(U->getType()) &&
          !isa<SCEVAddRecExpr>(SE.getSCEV(U)) &&
          countAddends(SE.getSCEV(U)) > FewAddends)
        Parts.push_back(&U);
  return Parts;
}

/// The same value in front of \p Next: "x | x" is nothing that scalar evolution
/// looks through.
static Value *createSame(Instruction &I, Instruction &Next) {
  IRBuilder<> B(&Next);
  if (I.getType()->isIntegerTy())
    return B.CreateOr(&I, &I);
  Value *Number = B.CreatePtrToInt(
      &I, I.getModule()->getDataLayout().getIntPtrType(I.getType()));
  return B.CreateIntToPtr(B.CreateOr(Number, Number), I.getType());
}

/// Puts the same value in the place of \p I at \p Uses.
static void cut(Instruction &I, ArrayRef<Use *> Uses) {
  Instruction *Next = isa<PHINode>(I) ? &*I.getParent()->getFirstInsertionPt()
                                      : I.getNextNode();
  Value *Same = createSame(I, *Next);
  for (Use *U : Uses)
    U->set(Same);
}

/// Lets loops take a sum of many addends for one number.
static bool cutSums(Function &F, const LoopInfo &Loops, ScalarEvolution &SE) {
  // Forgetting one goes through all that follows. Behind so many, what was
  // known before may let a short one seem long: it is cut, too.
  constexpr unsigned MostForgotten = 16;
  unsigned Count = 0;
  KGPU::SCEVSizes Addends;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F)) {
    const Loop *L = Loops.getLoopFor(Block);
    for (Instruction &I : make_early_inc_range(*Block)) {
      if (Addends.count(I) <= MostAddends || !isLong(I, L, SE))
        continue;
      SmallVector<Use *, 4> Parts = findLongParts(I, L, SE);
      if (Parts.empty() && L && isCounter(I, *L))
        continue;
      if (++Count <= MostForgotten)
        SE.forgetValue(&I);
      if (Parts.empty())
        cut(I, SmallVector<Use *, 4>(make_pointer_range(I.uses())));
      for (Use *Part : Parts)
        cut(*cast<Instruction>(Part->get()), Part);
    }
  }
  if (Count > MostForgotten)
    SE.forgetAllLoops();
  return Count;
}

bool SCEVCuts::runOnFunction(Function &F) {
  const auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  if (Loops.empty())
    return false;
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  constexpr unsigned ManyLoops = 8;
  const auto All = Loops.getLoopsInPreorder();
  // In the program's order, so that the first long counter ends the search.
  if (All.size() >= ManyLoops &&
      any_of(All, [&](const Loop *L) { return continuesManyLoops(*L, SE); }))
    for (Loop *L : Loops)
      Changed |= formLCSSARecursively(*L, DT, &Loops, &SE);
  return cutSums(F, Loops, SE) || Changed;
}
