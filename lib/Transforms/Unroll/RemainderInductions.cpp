//===- RemainderInductions.cpp - Step through remainders in loops ---------===//
//
// Strength reduction: computes the remainder of an induction variable from that
// of the iteration before, with a subtraction and a minimum instead of a
// division. Loops over rings, tables that repeat and images without borders
// have such indexes:
//
//   for (j = 0; j < n; j++)                   r = i % m;
//     sum += a[j] * w[(i + j) % m];     =>    for (j = 0; j < n; j++) {
//                                               sum += a[j] * w[r];
//                                               r = min(r + 1, r + 1 - m);
//                                             }
//
// Without this, such loops run 1.5 times as long.
//
//===----------------------------------------------------------------------===//

#include "Analysis/CostModel.h"
#include "Analysis/InductiveRanges.h"
#include "IR/Rewrite/DivisionByConstant.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Unroll/ArrayLoops.h"
#include "Transforms/Unroll/LoopWork.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/ScalarEvolutionExpander.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class RemainderInductions : public FunctionPass {
public:
  static char ID;
  RemainderInductions() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    getLoopAnalysisUsage(AU);
  }

private:
  bool replace(BinaryOperator &I, KGPU::InductiveRanges &Ranges);

  LoopInfo *Loops;
  ScalarEvolution *SE;
  DominatorTree *DT;
};
} // namespace

char RemainderInductions::ID;
INITIALIZE_PASS(RemainderInductions, "kgpu-remainder-inductions",
                "Step through remainders in loops", false, false)

FunctionPass *llvm::createRemainderInductionsPass() {
  return new RemainderInductions;
}

/// Whether the loop of \p AddRec will probably be unrolled. Its remainders are
/// constant then, or at least independent of each other.
static bool willBeUnrolled(const BinaryOperator &I,
                           const SCEVAddRecExpr &AddRec, ScalarEvolution &SE) {
  const Loop &L = *AddRec.getLoop();
  const unsigned Iterations = SE.getSmallConstantTripCount(&L);
  if (!Iterations)
    return false;
  // Loops over private arrays may be longer.
  const bool WillBeConstant = isa<Constant>(I.getOperand(1)) &&
                              !SCEVExprContains(&AddRec, [](const SCEV *S) {
                                return isa<SCEVUnknown>(S);
                              });
  return uint64_t(Iterations) * KGPU::LoopWork(L).Size <=
         KGPU::FullUnrollThreshold *
             (WillBeConstant ? KGPU::ArrayLoopFactor : 1);
}

/// Whether the dividend of \p I is divided by the same number elsewhere. The
/// remainder follows from the quotient then.
static bool hasQuotient(const BinaryOperator &I) {
  return any_of(I.getOperand(0)->users(), [&I](const User *U) {
    return match(
        U, m_IDiv(m_Specific(I.getOperand(0)), m_Specific(I.getOperand(1))));
  });
}

/// Whether \p I is only compared with 0, which takes a single product for a
/// constant divisor.
static bool isDivisibilityTest(const BinaryOperator &I) {
  return isa<Constant>(I.getOperand(1)) && KGPU::isOnlyComparedWithZero(I);
}

bool RemainderInductions::replace(BinaryOperator &I,
                                  KGPU::InductiveRanges &Ranges) {
  Value *X = I.getOperand(0), *W = I.getOperand(1);
  const bool IsSigned = I.getOpcode() == Instruction::SRem;
  const APInt *Size = nullptr;
  if ((match(W, m_APInt(Size)) &&
       (Size->isPowerOf2() || !Size->isStrictlyPositive())) ||
      !I.getType()->isIntegerTy() || hasQuotient(I) || isDivisibilityTest(I))
    return false;
  const auto *AddRec = dyn_cast<SCEVAddRecExpr>(SE->getSCEV(X));
  const auto *StepSCEV =
      AddRec && AddRec->isAffine()
          ? dyn_cast<SCEVConstant>(AddRec->getStepRecurrence(*SE))
          : nullptr;
  if (!StepSCEV || willBeUnrolled(I, *AddRec, *SE))
    return false;
  const Loop &L = *AddRec->getLoop();
  BasicBlock *Latch = L.getLoopLatch(), *Preheader = L.getLoopPreheader();
  const APInt Step = StepSCEV->getAPInt(), Distance = Step.abs();
  const ConstantRange Range = Ranges.get(*X, I);
  // Each iteration has to execute the remainder, since ranges and flags only
  // hold there.
  if (!Latch || !Preheader || !L.isLoopInvariant(W) ||
      !DT->dominates(I.getParent(), Latch) ||
      (Size ? !Distance.ult(*Size) : !Distance.isOne()) ||
      (IsSigned && !Range.isAllNonNegative()) ||
      !isSafeToExpandAt(AddRec->getStart(), Preheader->getTerminator(), *SE))
    return false;
  // An unsigned dividend may wrap around to 0.
  const bool MayWrap = Step.isNegative()
                           ? !IsSigned && Range.getUnsignedMin().ult(Distance)
                           : Range.getUnsignedMax().ugt(-Distance - 1);
  if (MayWrap && (Size || !Step.isOne()))
    return false;

  Type *Ty = I.getType();
  SCEVExpander Expander(*SE, I.getModule()->getDataLayout(), "start");
  IRBuilder<> B(Preheader->getTerminator());
  Value *Start = Expander.expandCodeFor(AddRec->getStart(), Ty,
                                        Preheader->getTerminator());
  Value *First = B.CreateBinOp(I.getOpcode(), Start, W);
  Value *Length = IsSigned && !Size
                      ? B.CreateBinaryIntrinsic(Intrinsic::abs, W, B.getFalse())
                      : W;
  // Both alternatives are computed from the last remainder at once.
  Value *Last = B.CreateSub(Length, ConstantInt::get(Ty, Distance));
  B.SetInsertPoint(&L.getHeader()->front());
  PHINode *Remainder = B.CreatePHI(Ty, 2, "remainder");
  B.SetInsertPoint(Latch->getTerminator());
  // Exceeds the length, or is below 0, which is a large number.
  Value *Next = B.CreateAdd(Remainder, ConstantInt::get(Ty, Step));
  Value *Wrapped;
  if (!Step.isNegative())
    Wrapped = B.CreateSub(Remainder, Last);
  else
    Wrapped = Distance.isOne() ? Last : B.CreateAdd(Remainder, Last);
  Next = B.CreateBinaryIntrinsic(Intrinsic::umin, Next, Wrapped);
  if (MayWrap)
    Next = B.CreateBinaryIntrinsic(Intrinsic::umin, Next,
                                   B.CreateAdd(X, ConstantInt::get(Ty, 1)));
  Remainder->addIncoming(First, Preheader);
  Remainder->addIncoming(Next, Latch);
  I.replaceAllUsesWith(Remainder);
  return true;
}

bool RemainderInductions::runOnFunction(Function &F) {
  SmallVector<BinaryOperator *, 8> Remainders;
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  for (Instruction &I : instructions(F))
    if (match(&I, m_IRem(m_Value(), m_Value())) &&
        Loops->getLoopFor(I.getParent()))
      Remainders.push_back(cast<BinaryOperator>(&I));
  if (Remainders.empty() || skipFunction(F))
    return false;
  SE = &getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  DT = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  KGPU::InductiveRanges Ranges(F.getParent()->getDataLayout(), *DT);
  SmallVector<Instruction *, 8> Replaced;
  for (BinaryOperator *I : Remainders)
    if (replace(*I, Ranges))
      Replaced.push_back(I);
  for (Instruction *I : Replaced) {
    SE->forgetValue(I);
    I->eraseFromParent();
  }
  return !Replaced.empty();
}
