//===- SCEVCuts.cpp - Limit the length of SCEV expressions ----------------===//
//
// Scalar evolution (SCEV) describes each value by an expression. The compile
// time of loop strength reduction grows far more than linearly with the length
// of these expressions. This pass keeps them short in three cases, by values
// that SCEV doesn't look through.
//
// 1. Many loops that continue with the induction variable of the previous loop:
//
//   while (text[at] != ' ') at++;
//   at += gap;
//   while (text[at] != ' ') at++;
//   ...
//
// The expression of each induction variable contains the expressions of all
// loops before it, and strength reduction compares any two: 32 such loops took
// 4 to 13 seconds to compile. So the pass creates LCSSA form, in which a value
// that is used after a loop passes through a PHI there.
//
// 2. Sums of many operands. Strength reduction tries to keep each operand in a
// separate register. If a buffer contains 64 rows of different lengths, the
// offset of the last row is the sum of all other lengths, which took 30 seconds
// to compile. Uses of such a sum x are replaced with x | x.
//
// 3. Sums in innermost loops that contain an induction variable, as in a hash
// of hundreds of steps. Here, only the long operands of the sum are replaced in
// this way, if it has any.
//
//===----------------------------------------------------------------------===//

#include "IR/SCEVSizes.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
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
    KGPU::setPreservesCFG(AU);
  }
};
} // namespace

char SCEVCuts::ID;
INITIALIZE_PASS(SCEVCuts, "kgpu-scev-cuts",
                "Limit the length of SCEV expressions", false, false)

FunctionPass *llvm::createSCEVCutsPass() { return new SCEVCuts; }

/// Whether the expression of an induction variable of \p L contains those of
/// about eight loops before it: each adds itself, its step, and the code in
/// between.
static bool dependsOnManyLoops(const Loop &L, ScalarEvolution &SE) {
  constexpr unsigned LongExpression = 32;
  return any_of(L.getHeader()->phis(), [&](PHINode &Phi) {
    return SE.isSCEVable(Phi.getType()) &&
           SE.getSCEV(&Phi)->getExpressionSize() > LongExpression;
  });
}

/// Whether \p I is a PHI in the header of \p L, or used by one.
static bool isInduction(const Instruction &I, const Loop &L) {
  const auto IsInHeader = [&L](const User *U) {
    return isa<PHINode>(U) && cast<PHINode>(U)->getParent() == L.getHeader();
  };
  return IsInHeader(&I) || any_of(I.users(), IsInHeader);
}

static constexpr unsigned LongExpression = 16;

/// In innermost loops, strength reduction tries all combinations of up to three
/// operands of a sum.
static constexpr unsigned MaxAddends = 8;

/// The number of operands in the sum \p Expr, including sums that are
/// multiplied by a constant and those in recurrences. Stops soon after
/// MaxAddends.
static unsigned countAddends(const SCEV *Expr) {
  if (const auto *Product = dyn_cast<SCEVMulExpr>(Expr))
    return isa<SCEVConstant>(Product->getOperand(0))
               ? countAddends(Product->getOperand(1))
               : 1;
  if (!isa<SCEVAddExpr, SCEVAddRecExpr>(Expr))
    return 1;
  unsigned Sum = 0;
  for (const SCEV *Addend : cast<SCEVNAryExpr>(Expr)->operands())
    if (Sum <= MaxAddends)
      Sum += countAddends(Addend);
  return Sum;
}

/// Whether the expression of \p I, in the loop \p L or outside of loops, is too
/// long. Other loops don't use the sums of an innermost one: only those with
/// many operands in one iteration matter there.
static bool isTooLong(Instruction &I, const Loop *L, ScalarEvolution &SE) {
  if (!(I.getType()->isIntegerTy() || isa<GetElementPtrInst>(I)) ||
      !SE.isSCEVable(I.getType()) || I.isTerminator())
    return false;
  const SCEV *Expr = SE.getSCEV(&I);
  if (L && L->isInnermost())
    return countAddends(Expr) > MaxAddends &&
           SCEVExprContains(Expr, [](const SCEV *Part) {
             return isa<SCEVAddRecExpr>(Part);
           });
  if (L && isInduction(I, *L))
    return false;
  const auto *AddRec = dyn_cast<SCEVAddRecExpr>(Expr);
  return (AddRec ? AddRec->getStart() : Expr)->getExpressionSize() >
         LongExpression;
}

/// The operands that make the expression of \p I long in the innermost loop
/// \p L. They may contain no induction variable, so that isTooLong has accepted
/// them: a checksum may add it in its last step.
static SmallVector<Use *, 4> findLongOperands(Instruction &I, const Loop *L,
                                              ScalarEvolution &SE) {
  constexpr unsigned MinAddends = 4;
  SmallVector<Use *, 4> LongOperands;
  if (L && L->isInnermost())
    for (Use &U : I.operands())
      if (isa<Instruction>(U) && SE.isSCEVable(U->getType()) &&
          !isa<SCEVAddRecExpr>(SE.getSCEV(U)) &&
          countAddends(SE.getSCEV(U)) > MinAddends)
        LongOperands.push_back(&U);
  return LongOperands;
}

/// Creates an equal value before \p Next that scalar evolution doesn't look
/// through: x | x.
static Value *createOpaque(Instruction &I, Instruction &Next) {
  IRBuilder<> B(&Next);
  if (I.getType()->isIntegerTy())
    return B.CreateOr(&I, &I);
  Value *Integer = B.CreatePtrToInt(
      &I, I.getModule()->getDataLayout().getIntPtrType(I.getType()));
  return B.CreateIntToPtr(B.CreateOr(Integer, Integer), I.getType());
}

/// Replaces \p Uses of \p I with an opaque value.
static void makeOpaque(Instruction &I, ArrayRef<Use *> Uses) {
  Instruction *Next = isa<PHINode>(I) ? &*I.getParent()->getFirstInsertionPt()
                                      : I.getNextNode();
  Value *Opaque = createOpaque(I, *Next);
  for (Use *U : Uses)
    U->set(Opaque);
}

/// Makes long sums opaque.
static bool makeSumsOpaque(Function &F, const LoopInfo &Loops,
                           ScalarEvolution &SE) {
  // Forgetting a value visits everything that depends on it. After so many,
  // expressions are outdated, and may seem too long: these values are made
  // opaque, too.
  constexpr unsigned MaxForgotten = 16;
  unsigned Count = 0;
  KGPU::SCEVSizes Addends;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F)) {
    const Loop *L = Loops.getLoopFor(Block);
    for (Instruction &I : make_early_inc_range(*Block)) {
      if (Addends.count(I) <= MaxAddends || !isTooLong(I, L, SE))
        continue;
      SmallVector<Use *, 4> LongOperands = findLongOperands(I, L, SE);
      if (LongOperands.empty() && L && isInduction(I, *L))
        continue;
      if (++Count <= MaxForgotten)
        SE.forgetValue(&I);
      if (LongOperands.empty())
        makeOpaque(I, SmallVector<Use *, 4>(make_pointer_range(I.uses())));
      for (Use *Part : LongOperands)
        makeOpaque(*cast<Instruction>(Part->get()), Part);
    }
  }
  if (Count > MaxForgotten)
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
  // In program order, so that the first long expression ends the search.
  if (All.size() >= ManyLoops &&
      any_of(All, [&](const Loop *L) { return dependsOnManyLoops(*L, SE); }))
    for (Loop *L : Loops)
      Changed |= formLCSSARecursively(*L, DT, &Loops, &SE);
  return makeSumsOpaque(F, Loops, SE) || Changed;
}
