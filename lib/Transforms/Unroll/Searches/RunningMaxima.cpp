//===- RunningMaxima.cpp - Recognise running maxima and minima ------------===//
//
// Each iteration of a search waits for the comparison with the best value so
// far, and for all that depends on it. This pass computes the maximum or
// minimum with one instruction, and applies other conditions to the new value
// before, where nothing waits for them:
//
//   if (ok[i] && x > m)                     v = ok[i] ? x : -INFINITY;
//     m = x, best = i;                =>    best = v > m ? i : best;
//                                           m = max(m, v);
//
// A search for the minimum and maximum at once needs no "else", since no value
// is below one and above the other.
//
// Further variables may hold the next best values, and shift when a better one
// is found. They are sorted, so that each only waits for its own comparison:
//
//   if (x > m)                              t = x > m ? m : x;
//     s = m, m = x;                   =>    s = max(s, t);
//   else if (x > s)                         m = max(m, x);
//     s = x;
//
// The GPU's maximum of a number and a NaN is the number. So m must not be a
// NaN, but its first value may be one of the data. The program would keep that:
//
//   m = x[0];                               m = isnan(x[0]) ? INFINITY : x[0];
//   for (...)                         =>    for (...)
//     m = x[i] > m ? x[i] : m;                m = max(m, x[i]);
//                                           m = isnan(x[0]) ? x[0] : m;
//
// Without this, such loops run two to four times as long.
//
//===----------------------------------------------------------------------===//

#include "Chip/NaNSemantics.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/NaNAnalysis.h"
#include "IR/ValueSearch.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Unroll/Searches/ConditionalUpdates.h"
#include "Transforms/Unroll/UnrollPasses.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/InitializePasses.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::Fact;
using KGPU::NaNAnalysis;
using KGPU::Update;

namespace {
class RunningMaxima : public FunctionPass {
public:
  static char ID;
  RunningMaxima() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addPreserved<ScalarEvolutionWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

/// An update that replaces the variable with a larger or smaller value.
struct Extremum : Update {
  CmpInst *Compare;
  CmpInst::Predicate P; ///< Between New and Phi, in this order.
  Value *Start;

  bool isMax() const {
    return P == CmpInst::FCMP_OGT || P == CmpInst::FCMP_OGE ||
           ICmpInst::isGT(P) || ICmpInst::isGE(P);
  }
  bool isFloat() const { return CmpInst::isFPPredicate(P); }
  /// The next value of the variable.
  SelectInst &next() const { return *Selects[0]; }
};

/// Variables that hold the best values, in order, and shift when a better one
/// is found.
struct Ranking {
  const Extremum &First;
  SmallVector<PHINode *, 4> Phis;

  Value *getNext(SelectInst &Next, unsigned Rank, bool IsMasked) const;
  bool isUpdate(SelectInst &Next, const PHINode &Phi, unsigned Rank,
                Value *IfBetter, Value *New) const;
};

class MaximaOfLoop {
public:
  MaximaOfLoop(const Loop &L, ScalarEvolution &SE) : L(L), SE(SE) {}
  bool run();

private:
  bool isShort() const {
    constexpr unsigned MaxShort = 4;
    const unsigned TripCount = SE.getSmallConstantMaxTripCount(&L);
    return TripCount && TripCount <= MaxShort;
  }
  void findExtrema();
  Value *getStart(const PHINode &Phi) const {
    return Phi.getIncomingValueForBlock(L.getLoopPredecessor());
  }
  bool addNext(Ranking &R) const;
  bool rewrite(const Ranking &R);
  bool isNeverBelow(const Extremum &High, const Extremum &Low) const;
  void dropElse(Extremum &E) const;
  bool usesOnlyComparisons(const Extremum &E) const;
  bool makeStartNumber(Extremum &E);
  void rewrite(Extremum &E);
  void replaceNext(PHINode &Phi, Value *New);
  void deleteReplaced();

  const Loop &L;
  ScalarEvolution &SE;
  SmallVector<Update, 8> Updates;
  SmallVector<Extremum, 4> Extrema;
  SmallVector<WeakTrackingVH, 8> Replaced;
};
} // namespace

char RunningMaxima::ID;
INITIALIZE_PASS_BEGIN(RunningMaxima, "kgpu-running-maxima",
                      "Recognise running maxima and minima", false, false)
INITIALIZE_PASS_DEPENDENCY(LoopInfoWrapperPass)
INITIALIZE_PASS_DEPENDENCY(ScalarEvolutionWrapperPass)
INITIALIZE_PASS_END(RunningMaxima, "kgpu-running-maxima",
                    "Recognise running maxima and minima", false, false)

FunctionPass *llvm::createRunningMaximaPass() { return new RunningMaxima; }

//===----------------------------------------------------------------------===//
// Conditions
//===----------------------------------------------------------------------===//

/// Returns the predicate that holds between \p X and \p Y according to \p F, or
/// BAD_ICMP_PREDICATE if that compares something else.
static CmpInst::Predicate getRelation(const Fact &F, const Value *X,
                                      const Value *Y) {
  const auto *Compare = dyn_cast<CmpInst>(F.Condition);
  if (!Compare || !is_contained(Compare->operands(), X) ||
      !is_contained(Compare->operands(), Y) || X == Y)
    return CmpInst::BAD_ICMP_PREDICATE;
  const auto P = Compare->getOperand(0) == X ? Compare->getPredicate()
                                             : Compare->getSwappedPredicate();
  return F.IsTrue ? P : CmpInst::getInversePredicate(P);
}

/// Whether \p P is true for a larger or smaller number, and false for a NaN.
static bool isOrder(CmpInst::Predicate P) {
  return P == CmpInst::FCMP_OGT || P == CmpInst::FCMP_OGE ||
         P == CmpInst::FCMP_OLT || P == CmpInst::FCMP_OLE ||
         (CmpInst::isIntPredicate(P) && !ICmpInst::isEquality(P));
}

void MaximaOfLoop::findExtrema() {
  Updates.clear();
  Extrema.clear();
  for (PHINode &Phi : L.getHeader()->phis()) {
    Type *Ty = Phi.getType();
    Update U = KGPU::findUpdate(L, Phi);
    if (Ty->isVectorTy() || U.Facts.empty())
      continue;
    Updates.push_back(U);
    if (!Ty->isFloatTy() && !Ty->isHalfTy() && !Ty->isIntegerTy(32))
      continue;
    for (const Fact &F : U.Facts) {
      const CmpInst::Predicate P = getRelation(F, U.New, &Phi);
      if (P == CmpInst::BAD_ICMP_PREDICATE || !isOrder(P))
        continue;
      Extrema.push_back({U, cast<CmpInst>(F.Condition), P, getStart(Phi)});
      break;
    }
  }
}

/// Whether \p Low <= \p High, as the type of comparison \p P orders them.
static bool isAtMost(const Value *Low, const Value *High,
                     CmpInst::Predicate P) {
  const APFloat *X, *Y;
  const APInt *A, *B;
  return Low == High ||
         (match(Low, m_APFloat(X)) && match(High, m_APFloat(Y)) && *X <= *Y) ||
         (match(Low, m_APInt(A)) && match(High, m_APInt(B)) &&
          (CmpInst::isSigned(P) ? A->sle(*B) : A->ule(*B)));
}

/// Whether \p High, a maximum, is always at least \p Low, a minimum.
bool MaximaOfLoop::isNeverBelow(const Extremum &High,
                                const Extremum &Low) const {
  return High.isMax() && !Low.isMax() &&
         High.Phi->getType() == Low.Phi->getType() &&
         CmpInst::isSigned(High.P) == CmpInst::isSigned(Low.P) &&
         isAtMost(Low.Start, High.Start, Low.P);
}

/// Removes conditions that are true for each value that \p E selects: a new
/// minimum is never above the maximum.
void MaximaOfLoop::dropElse(Extremum &E) const {
  erase_if(E.Facts, [&](const Fact &F) {
    return any_of(Extrema, [&](const Extremum &Other) {
      const CmpInst::Predicate Opposite =
          getRelation({F.Condition, !F.IsTrue}, E.New, Other.Phi);
      return Opposite == Other.P && CmpInst::isStrictPredicate(Other.P) &&
             (E.isMax() ? isNeverBelow(E, Other) : isNeverBelow(Other, E));
    });
  });
}

//===----------------------------------------------------------------------===//
// Extrema
//===----------------------------------------------------------------------===//

static Value *createExtremum(IRBuilder<> &B, const Extremum &E, Value *New) {
  Value *X = E.Phi;
  if (!E.isFloat())
    return B.CreateBinaryIntrinsic(
        CmpInst::isSigned(E.P)
            ? (E.isMax() ? Intrinsic::smax : Intrinsic::smin)
            : (E.isMax() ? Intrinsic::umax : Intrinsic::umin),
        X, New);
  // Of equal operands, such as zeros of both signs, the result is the first.
  if (!CmpInst::isStrictPredicate(E.P))
    std::swap(X, New);
  FastMathFlags Flags = E.Compare->getFastMathFlags();
  Flags.setNoNaNs(Flags.noNaNs() && New == E.New);
  Flags.setNoInfs(Flags.noInfs() && New == E.New);
  B.setFastMathFlags(Flags);
  return B.CreateCall(KGPU::getDeclaration(B.GetInsertBlock()->getModule(),
                                           E.isMax() ? Intrinsic::kgpu_max
                                                     : Intrinsic::kgpu_min,
                                           X->getType()),
                      {X, New});
}

/// Returns a value that isn't better than any.
static Constant *getWorst(const Extremum &E) {
  Type *Ty = E.New->getType();
  if (E.isFloat())
    return CmpInst::isStrictPredicate(E.P)
               ? ConstantFP::getInfinity(Ty, E.isMax())
               : ConstantFP::getNaN(Ty);
  const unsigned Width = Ty->getIntegerBitWidth();
  const APInt Worst =
      CmpInst::isSigned(E.P)
          ? (E.isMax() ? APInt::getSignedMinValue(Width)
                       : APInt::getSignedMaxValue(Width))
          : (E.isMax() ? APInt::getMinValue(Width) : APInt::getMaxValue(Width));
  return ConstantInt::get(Ty, Worst);
}

/// Whether getWorst never counts as better. An integer may be equal to it.
static bool hasExactWorst(const Extremum &E) {
  return E.isFloat() || CmpInst::isStrictPredicate(E.P);
}

/// Returns the new value if all other conditions of \p E hold, and else one
/// that isn't better than any.
static Value *createMasked(IRBuilder<> &B, const Extremum &E) {
  SmallVector<Fact, 4> Others = E.Facts;
  erase_if(Others, [&](const Fact &F) { return F.Condition == E.Compare; });
  return Others.empty()
             ? E.New
             : B.CreateSelect(createCondition(B, Others), E.New, getWorst(E));
}

void MaximaOfLoop::replaceNext(PHINode &Phi, Value *New) {
  Value *Old = Phi.getIncomingValueForBlock(L.getLoopLatch());
  New->takeName(Old);
  Old->replaceAllUsesWith(New);
  Replaced.emplace_back(Old);
}

/// Deletes replaced instructions, so that they don't count as uses.
void MaximaOfLoop::deleteReplaced() {
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Replaced);
  Replaced.clear();
}

//===----------------------------------------------------------------------===//
// Sorted variables
//===----------------------------------------------------------------------===//

/// Whether the program only compares \p V, which ignores the sign of zero.
static bool isOnlyCompared(const Value &V) {
  return KGPU::acceptsUses(V, [](const Use &U) {
    const User *By = U.getUser();
    return isa<FCmpInst>(By)              ? KGPU::Verdict::Accepted
           : isa<SelectInst, PHINode>(By) ? KGPU::Verdict::Open
                                          : KGPU::Verdict::Refused;
  });
}

/// Returns the value that \p Next selects if the new value is better than all
/// of Phis from \p Rank on. With \p IsMasked, another condition excludes that.
Value *Ranking::getNext(SelectInst &Next, unsigned Rank, bool IsMasked) const {
  return KGPU::getSelected(&Next, [&](const Value &C) -> Optional<bool> {
    for (const Fact &F : First.Facts)
      if (F.Condition != First.Compare && F.Condition == &C)
        return F.IsTrue != IsMasked;
    for (unsigned I = 0; I != Phis.size(); ++I) {
      const Fact IsBetter = {const_cast<Value *>(&C), true};
      const CmpInst::Predicate P = getRelation(IsBetter, First.New, Phis[I]);
      if (P == First.P)
        return I >= Rank;
      if (P == CmpInst::getInversePredicate(First.P))
        return I < Rank;
    }
    return None;
  });
}

/// Whether \p Next is \p IfBetter if the new value is better than the variable
/// before \p Rank, \p New if it is better than that of \p Rank, and else \p
/// Phi.
bool Ranking::isUpdate(SelectInst &Next, const PHINode &Phi, unsigned Rank,
                       Value *IfBetter, Value *New) const {
  for (unsigned I = 0; I <= Phis.size(); ++I)
    if (getNext(Next, I, false) != (I < Rank    ? IfBetter
                                    : I == Rank ? New
                                                : &Phi) ||
        (First.Facts.size() > 1 && getNext(Next, I, true) != &Phi))
      return false;
  return true;
}

/// Adds the variable that gets the old value of the last one in \p R.
bool MaximaOfLoop::addNext(Ranking &R) const {
  const unsigned Rank = R.Phis.size();
  PHINode *const Last = R.Phis.back();
  for (PHINode &Phi : L.getHeader()->phis()) {
    SelectInst *Next = KGPU::getNextSelect(L, Phi);
    if (!Next || Phi.getType() != Last->getType() ||
        is_contained(R.Phis, &Phi) ||
        !(R.First.isMax()
              ? isAtMost(getStart(Phi), getStart(*Last), R.First.P)
              : isAtMost(getStart(*Last), getStart(Phi), R.First.P)))
      continue;
    R.Phis.push_back(&Phi);
    if (R.isUpdate(*Next, Phi, Rank, Last, R.First.New))
      return true;
    R.Phis.pop_back();
  }
  return false;
}

/// A value that is better than one variable is better than all after it. So
/// only the comparison with a variable decides whether that changes.
bool MaximaOfLoop::rewrite(const Ranking &R) {
  BasicBlock *const Block = R.First.next().getParent();
  IRBuilder<> B(Block->getTerminator());
  B.SetCurrentDebugLocation(R.First.next().getDebugLoc());
  Value *const New = createMasked(B, R.First);
  const Value *const Unmasked = R.First.New;
  SmallVector<std::pair<PHINode *, Value *>, 8> Changes;
  for (unsigned Rank = 1; Rank != R.Phis.size(); ++Rank) {
    Extremum E = R.First;
    E.Phi = R.Phis[Rank];
    Value *const IsBetterThanLast = B.CreateCmp(E.P, New, R.Phis[Rank - 1]),
                 *const IsBetter = B.CreateCmp(E.P, New, E.Phi);
    for (PHINode &Phi : L.getHeader()->phis()) {
      SelectInst *Next = KGPU::getNextSelect(L, Phi);
      Value *Last = Next ? R.getNext(*Next, 0, false) : nullptr,
            *Own = Next ? R.getNext(*Next, Rank, false) : nullptr;
      if (!Next || Next->getParent() != Block || Own == &Phi ||
          !R.isUpdate(*Next, Phi, Rank, Last, Own))
        continue;
      if (Own == Unmasked)
        Own = New;
      Value *Chosen = B.CreateSelect(IsBetterThanLast, Last, Own);
      // Equal numbers may be zeros with different signs.
      const bool IsExtremum =
          &Phi == E.Phi && (!E.isFloat() || (isOnlyCompared(Phi) &&
                                             NaNAnalysis().isNeverNaN(&Phi)));
      Changes.push_back({&Phi, IsExtremum
                                   ? createExtremum(B, E, Chosen)
                                   : B.CreateSelect(IsBetter, Chosen, &Phi)});
    }
  }
  for (const auto &[Phi, Next] : Changes)
    replaceNext(*Phi, Next);
  return !Changes.empty();
}

//===----------------------------------------------------------------------===//
// NaNs
//===----------------------------------------------------------------------===//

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

/// Whether \p Result, a PHI node at an exit of the loop, is either \p Next or
/// \p Start, the result without iterations.
static bool isResult(const PHINode &Result, const Value *Next,
                     const Value *Start) {
  return all_of(Result.incoming_values(),
                [&](const Value *V) { return V == Next || V == Start; });
}

/// Whether the loop uses the variable only for the comparison with new values,
/// which is false if the variable is a NaN, or if that is true.
bool MaximaOfLoop::usesOnlyComparisons(const Extremum &E) const {
  return all_of(E.Phi->users(), [&](User *U) {
    auto *Select = dyn_cast<SelectInst>(U);
    return is_contained(E.Selects, U) ||
           (Select && Select->getFalseValue() != E.Phi &&
            getRelation({Select->getCondition(), true}, E.New, E.Phi) == E.P) ||
           getRelation({U, true}, E.New, E.Phi) == E.P ||
           getRelation({U, false}, E.New, E.Phi) == E.P;
  });
}

/// Whether only \p E needs its comparison.
static bool isIsolated(const Extremum &E) {
  return E.Phi->hasNUses(2) && E.next().getCondition() == E.Compare &&
         E.Compare->hasOneUse();
}

/// If the first value of the variable may be a NaN, lets the loop begin with a
/// number that it never replaces instead, and replaces the result. Returns
/// false if that isn't possible, or takes longer than a short loop gains.
bool MaximaOfLoop::makeStartNumber(Extremum &E) {
  if (!E.isFloat() || KGPU::ignoresNaN(E.Compare->getFastMathFlags()) ||
      NaNAnalysis().isNeverNaN(E.Start))
    return true;
  const bool IsIsolated = isIsolated(E);
  if (!IsIsolated && (isShort() || !CmpInst::isStrictPredicate(E.P) ||
                      !usesOnlyComparisons(E)))
    return false;
  SmallVector<Use *, 4> Results;
  for (Use &U : E.next().uses()) {
    auto *After = dyn_cast<PHINode>(U.getUser());
    if (After == E.Phi)
      continue;
    if (!After || !L.contains(After->getIncomingBlock(U))) {
      Results.push_back(&U);
      continue;
    }
    if (!isResult(*After, &E.next(), E.Start))
      return false;
    for (Use &Final : After->uses())
      Results.push_back(&Final);
  }
  for (Use *Result : Results)
    keepNaN(*Result, E.Start);
  if (IsIsolated)
    return true;
  IRBuilder<> B(L.getLoopPredecessor()->getTerminator());
  Value *Number = B.CreateSelect(
      B.CreateFCmpUNO(E.Start, E.Start),
      ConstantFP::getInfinity(E.Start->getType(), !E.isMax()), E.Start);
  E.Phi->setIncomingValueForBlock(L.getLoopPredecessor(), Number);
  return true;
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

static bool hasSameFacts(const Update &A, const Update &B) {
  return A.Facts.size() == B.Facts.size() &&
         all_of(A.Facts,
                [&](const Fact &F) { return is_contained(B.Facts, F); });
}

/// Computes \p E with one instruction, and all updates under its conditions
/// with one select.
void MaximaOfLoop::rewrite(Extremum &E) {
  // Another update under the same conditions may have replaced this one.
  if (E.next().use_empty())
    return;
  const Update Original = E;
  dropElse(E);
  if (!makeStartNumber(E))
    return;
  // The loop may end between this block and the latch.
  BasicBlock *const Block = E.next().getParent();
  IRBuilder<> B(Block->getTerminator());
  B.SetCurrentDebugLocation(E.next().getDebugLoc());
  Value *New = createMasked(B, E), *IsBetter = nullptr;
  const bool KeepsOthers =
      Original.Facts.size() == 1 || (New != E.New && !hasExactWorst(E));
  for (const Update &U : Updates) {
    if (KeepsOthers || U.Phi == E.Phi || U.Selects[0]->getParent() != Block ||
        !hasSameFacts(U, Original))
      continue;
    if (!IsBetter)
      IsBetter = B.CreateCmp(E.P, New, E.Phi);
    replaceNext(*U.Phi, B.CreateSelect(IsBetter, U.New, U.Phi));
  }
  replaceNext(*E.Phi, createExtremum(B, E, New));
}

bool MaximaOfLoop::run() {
  findExtrema();
  if (Extrema.empty())
    return false;
  bool IsRanked = false;
  for (const Extremum &E : Extrema) {
    Ranking R = {E, {E.Phi}};
    const bool HasMask = E.Facts.size() > 1;
    while ((!HasMask || (E.Facts.size() == 2 && hasExactWorst(E))) &&
           addNext(R))
      ;
    IsRanked |= R.Phis.size() > 1 && rewrite(R);
  }
  if (IsRanked) {
    deleteReplaced();
    findExtrema();
  }
  for (Extremum &E : Extrema)
    rewrite(E);
  deleteReplaced();
  return true;
}

bool RunningMaxima::runOnFunction(Function &F) {
  if (skipFunction(F))
    return false;
  ScalarEvolution &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  for (Loop *L :
       getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (L->getLoopLatch() && L->getLoopPredecessor() &&
        MaximaOfLoop(*L, SE).run()) {
      SE.forgetLoop(L);
      Changed = true;
    }
  return Changed;
}
