//===- RunningMaxima.cpp - Recognise maxima that start with a NaN ---------===//
//
// The GPU's maximum of a number and a NaN is the number. So a comparison and a
// select can only become a maximum if the selected operand is never a NaN. That
// holds for most loops, but not if the first value is one of the data:
//
//   m = x[0];                               m = x[0];
//   for (...)                         =>    for (...)
//     m = x[i] > m ? x[i] : m;                m = max(m, x[i]);
//                                           m = isnan(x[0]) ? x[0] : m;
//
// Only the first value can be a NaN, which the program would keep. Without
// this, such a loop runs nearly twice as long.
//
//===----------------------------------------------------------------------===//

#include "Chip/NaNSemantics.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "Passes.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/InitializePasses.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class RunningMaxima : public FunctionPass {
public:
  static char ID;
  RunningMaxima() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};
} // namespace

char RunningMaxima::ID;
INITIALIZE_PASS_BEGIN(RunningMaxima, "kgpu-running-maxima",
                      "Recognise maxima that start with a NaN", false, false)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_END(RunningMaxima, "kgpu-running-maxima",
                    "Recognise maxima that start with a NaN", false, false)

FunctionPass *llvm::createRunningMaximaPass() { return new RunningMaxima; }

/// If \p Next is the larger or smaller one of \p Phi and another value, and
/// \p Phi if one is a NaN, returns a call that computes the same, except for a
/// NaN in \p Phi. Returns null otherwise.
static Value *createExtremum(SelectInst &Next, PHINode &Phi) {
  CmpInst::Predicate P;
  Value *X, *Y;
  if (!match(Next.getCondition(), m_FCmp(P, m_Value(X), m_Value(Y))))
    return nullptr;
  if (X == &Phi) {
    std::swap(X, Y);
    P = CmpInst::getSwappedPredicate(P);
  }
  if (Next.getTrueValue() == &Phi)
    P = CmpInst::getInversePredicate(P);
  const bool IsMax = P == CmpInst::FCMP_OGT || P == CmpInst::FCMP_OGE;
  if (Y != &Phi || X == &Phi ||
      (Next.getTrueValue() != X && Next.getFalseValue() != X) ||
      (!IsMax && P != CmpInst::FCMP_OLT && P != CmpInst::FCMP_OLE))
    return nullptr;
  // Of equal operands, such as zeros of both signs, the result is the first.
  if (CmpInst::isStrictPredicate(P))
    std::swap(X, Y);
  IRBuilder<> B(&Next);
  B.setFastMathFlags(cast<FCmpInst>(Next.getCondition())->getFastMathFlags());
  return B.CreateCall(
      KGPU::getDeclaration(Next.getModule(),
                           IsMax ? Intrinsic::kgpu_max : Intrinsic::kgpu_min,
                           Next.getType()),
      {X, Y});
}

/// Returns the instruction that computes the next value of \p Phi if the loop
/// has no other use for that and for \p Phi itself.
static SelectInst *findStep(const Loop &L, PHINode &Phi) {
  auto *Next =
      dyn_cast<SelectInst>(Phi.getIncomingValueForBlock(L.getLoopLatch()));
  return Next && L.contains(Next) && Phi.hasNUses(2) &&
                 is_contained(Phi.users(), Next) &&
                 is_contained(Phi.users(), Next->getCondition()) &&
                 Next->getCondition()->hasOneUse() &&
                 all_of(Next->users(),
                        [&](const User *U) {
                          return U == &Phi || !L.contains(cast<Instruction>(U));
                        })
             ? Next
             : nullptr;
}

/// Whether \p Result, a PHI node at an exit of \p L, is either \p Next or
/// \p Start, the result without iterations.
static bool isResult(const PHINode &Result, const Value *Next,
                     const Value *Start) {
  return all_of(Result.incoming_values(),
                [&](const Value *V) { return V == Next || V == Start; });
}

/// Replaces \p Use, after the loop, with \p Start if that is a NaN.
static void keepNaN(Use &Use, Value *Start) {
  auto *User = cast<Instruction>(Use.getUser());
  auto *Phi = dyn_cast<PHINode>(User);
  BasicBlock *From = Phi ? Phi->getIncomingBlock(Use) : nullptr;
  IRBuilder<> B(Phi ? From->getTerminator() : User);
  Value *Fixed = B.CreateSelect(B.CreateFCmpUNO(Start, Start), Start, Use);
  if (Phi) // There may be several edges from the block.
    Phi->setIncomingValueForBlock(From, Fixed);
  else
    Use.set(Fixed);
}

static bool rewrite(const Loop &L, PHINode &Phi) {
  SelectInst *Next = findStep(L, Phi);
  Value *Start = Phi.getIncomingValueForBlock(L.getLoopPredecessor());
  if (!Next)
    return false;
  SmallVector<Use *, 4> Results;
  for (Use &U : Next->uses()) {
    auto *After = dyn_cast<PHINode>(U.getUser());
    if (After == &Phi)
      continue;
    if (!After || !L.contains(After->getIncomingBlock(U))) {
      Results.push_back(&U);
      continue;
    }
    if (!isResult(*After, Next, Start))
      return false;
    for (Use &Final : After->uses())
      Results.push_back(&Final);
  }
  Value *Extremum = createExtremum(*Next, Phi);
  if (!Extremum)
    return false;
  if (!isKnownNeverNaN(Start, /*TLI=*/nullptr) &&
      !KGPU::ignoresNaN(cast<Instruction>(Extremum)->getFastMathFlags()))
    for (Use *Result : Results)
      keepNaN(*Result, Start);
  Next->replaceAllUsesWith(Extremum);
  Next->eraseFromParent();
  return true;
}

bool RunningMaxima::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  bool Changed = false;
  for (Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (L->getLoopLatch() && L->getLoopPredecessor())
      for (PHINode &Phi : L->getHeader()->phis())
        if (Phi.getType()->isFloatTy())
          Changed |= rewrite(*L, Phi);
  return Changed;
}
