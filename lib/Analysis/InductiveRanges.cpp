//===- InductiveRanges.cpp - Value ranges that hold by induction ----------===//
//
// Begins with empty ranges for all values that a result depends on, and adds
// the results of each operation until nothing changes. Ranges of PHIs that grow
// with each iteration are extended to the next power of two, and refined by a
// last evaluation.
//
//===----------------------------------------------------------------------===//

#include "Analysis/InductiveRanges.h"
#include "Analysis/IntegerRanges.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"

using namespace llvm;
using namespace llvm::PatternMatch;
using KGPU::InductiveRanges;

/// The number of values that the range of one is computed from, others are
/// estimated by LLVM's analyses.
static constexpr unsigned MaxNodes = 48;

/// Whether the range of \p I follows from those of its operands. Known bits
/// show more for `or` and `xor`.
static bool dependsOnOperands(const Instruction &I) {
  constexpr unsigned MaxIncoming = 16;
  if (const auto *Phi = dyn_cast<PHINode>(&I))
    return Phi->getNumIncomingValues() <= MaxIncoming;
  return isa<SelectInst, ZExtInst, SExtInst, TruncInst, MinMaxIntrinsic>(I) ||
         (isa<BinaryOperator>(I) && I.getOpcode() != Instruction::Or &&
          I.getOpcode() != Instruction::Xor);
}

//===----------------------------------------------------------------------===//
// Conditions
//===----------------------------------------------------------------------===//

/// Whether \p Test is known to be \p IsTrue at the end of \p Block, on the way
/// to \p Successor if that isn't null.
bool InductiveRanges::isTrueAt(const Value &Test, bool IsTrue,
                               const BasicBlock &Block,
                               const BasicBlock *Successor,
                               unsigned Depth) const {
  constexpr unsigned MaxDepth = 4;
  return any_of(Test.users(), [&](const User *U) {
    if (const auto *Branch = dyn_cast<BranchInst>(U)) {
      const BasicBlock *From = Branch->getParent(),
                       *To = Branch->getSuccessor(!IsTrue);
      return To != Branch->getSuccessor(IsTrue) &&
             ((From == &Block && To == Successor) ||
              DT.dominates(BasicBlockEdge(From, To), &Block));
    }
    if (Depth == MaxDepth)
      return false;
    if (match(U, m_Not(m_Specific(&Test))))
      return isTrueAt(*U, !IsTrue, Block, Successor, Depth + 1);
    return (IsTrue ? match(U, m_LogicalAnd(m_Value(), m_Value()))
                   : match(U, m_LogicalOr(m_Value(), m_Value()))) &&
           isTrueAt(*U, IsTrue, Block, Successor, Depth + 1);
  });
}

/// Returns the comparison \p Test of \p V with another value.
static std::pair<CmpInst::Predicate, Value *>
getCondition(const ICmpInst &Test, bool IsTrue, const Value &V) {
  const CmpInst::Predicate P =
      IsTrue ? Test.getPredicate() : Test.getInversePredicate();
  if (Test.getOperand(0) == &V)
    return {P, Test.getOperand(1)};
  return {CmpInst::getSwappedPredicate(P), Test.getOperand(0)};
}

/// Adds the comparison \p U of the operand if its result is known, or those of
/// a difference with another value: high is larger than low after a test for
/// high - low > 1.
void InductiveRanges::addConditions(Operand &O, const User &U,
                                    const BasicBlock &Block,
                                    const BasicBlock *Successor) const {
  const auto ForEachTest =
      [&](const User &Test,
          function_ref<void(const ICmpInst &, bool IsTrue)> Add) {
        const auto *Compare = dyn_cast<ICmpInst>(&Test);
        for (const bool IsTrue : {true, false})
          if (Compare && isTrueAt(*Compare, IsTrue, Block, Successor, 0))
            Add(*Compare, IsTrue);
      };
  Value *X, *Y;
  if (!match(&U, m_NSWSub(m_Value(X), m_Value(Y)))) {
    ForEachTest(U, [&](const ICmpInst &Test, bool IsTrue) {
      O.Conditions.push_back(getCondition(Test, IsTrue, *O.V));
    });
    return;
  }
  if (X == Y || isa<Constant>(X) || isa<Constant>(Y))
    return;
  for (const User *Test : U.users())
    ForEachTest(*Test, [&](const ICmpInst &Compare, bool IsTrue) {
      const auto [P, Limit] = getCondition(Compare, IsTrue, U);
      if (match(Limit, m_NonNegative()) &&
          (P == CmpInst::ICMP_SGT || P == CmpInst::ICMP_SGE))
        O.Conditions.push_back(O.V == X ? Condition(CmpInst::ICMP_SGE, Y)
                                        : Condition(CmpInst::ICMP_SLE, X));
    });
}

/// Finds the conditions of \p V where it is used in \p Block, or by a PHI in \p
/// Successor.
InductiveRanges::Operand
InductiveRanges::getOperand(Value &V, const BasicBlock &Block,
                            const BasicBlock *Successor) {
  constexpr unsigned MaxUsers = 32;
  Operand O{&V, {}, nullptr};
  if (isa<Constant>(V) || !V.getType()->isIntegerTy())
    return O;
  unsigned NumUsers = 0;
  for (const User *U : V.users()) {
    if (++NumUsers > MaxUsers)
      break;
    addConditions(O, *U, Block, Successor);
  }
  return O;
}

/// Returns an arm of \p Select, with the conditions that follow from its test.
InductiveRanges::Operand InductiveRanges::getArm(SelectInst &Select,
                                                 bool IsTrue) {
  Value &Arm = IsTrue ? *Select.getTrueValue() : *Select.getFalseValue();
  Operand O = getOperand(Arm, *Select.getParent());
  const auto *Test = dyn_cast<ICmpInst>(Select.getCondition());
  if (!Test || !Arm.getType()->isIntegerTy())
    return O;
  if (is_contained(Test->operands(), &Arm)) {
    O.Conditions.push_back(getCondition(*Test, IsTrue, Arm));
    return O;
  }
  auto *I = dyn_cast<BinaryOperator>(&Arm);
  if (!I || !dependsOnOperands(*I) ||
      none_of(I->operands(), [&](const Value *Operand) {
        return !isa<Constant>(Operand) &&
               is_contained(Test->operands(), Operand);
      }))
    return O;
  O.Definition = std::make_shared<Node>(createNode(*I));
  for (Operand &Of : O.Definition->Operands)
    if (!isa<Constant>(Of.V) && is_contained(Test->operands(), Of.V))
      Of.Conditions.push_back(getCondition(*Test, IsTrue, *Of.V));
  return O;
}

//===----------------------------------------------------------------------===//
// Differences
//===----------------------------------------------------------------------===//

namespace {
/// A minimum or maximum of two values.
struct Limit {
  static Optional<Limit> get(Value *V);

  bool IsMax, IsSigned;
  Value *A, *B;
};
} // namespace

Optional<Limit> Limit::get(Value *V) {
  Value *A, *B;
  SelectPatternFlavor Kind;
  if (const auto *Call = dyn_cast<MinMaxIntrinsic>(V)) {
    A = Call->getLHS();
    B = Call->getRHS();
    Kind = ICmpInst::isGT(Call->getPredicate())
               ? (Call->isSigned() ? SPF_SMAX : SPF_UMAX)
               : (Call->isSigned() ? SPF_SMIN : SPF_UMIN);
  } else {
    Kind = matchSelectPattern(V, A, B).Flavor;
  }
  if (Kind != SPF_SMAX && Kind != SPF_SMIN && Kind != SPF_UMAX &&
      Kind != SPF_UMIN)
    return None;
  return Limit{Kind == SPF_SMAX || Kind == SPF_UMAX,
               Kind == SPF_SMAX || Kind == SPF_SMIN, A, B};
}

/// Whether \p A is at least \p B because of the minimums and maximums that they
/// are computed from, such as the components of a colour. Compares up to \p
/// Budget pairs.
static bool isAtLeast(Value *A, Value *B, bool IsSigned, const DataLayout &DL,
                      unsigned &Budget) {
  if (A == B || !Budget)
    return A == B;
  --Budget;
  const auto *ExtA = dyn_cast<ZExtInst>(A), *ExtB = dyn_cast<ZExtInst>(B);
  if (ExtA && ExtB && ExtA->getSrcTy() == ExtB->getSrcTy())
    return isAtLeast(ExtA->getOperand(0), ExtB->getOperand(0),
                     /*IsSigned=*/false, DL, Budget);
  const auto Compare = [&](Value *X, Value *Y) {
    return isAtLeast(X, Y, IsSigned, DL, Budget);
  };
  const auto Get = [&](Value *V) {
    const Optional<Limit> L = Limit::get(V);
    return L && (L->IsSigned == IsSigned ||
                 (isKnownNonNegative(L->A, DL) && isKnownNonNegative(L->B, DL)))
               ? L
               : None;
  };
  const Optional<Limit> LimitA = Get(A), LimitB = Get(B);
  if (LimitA &&
      (LimitA->IsMax ? Compare(LimitA->A, B) || Compare(LimitA->B, B)
                     : Compare(LimitA->A, B) && Compare(LimitA->B, B)))
    return true;
  if (LimitB &&
      (LimitB->IsMax ? Compare(A, LimitB->A) && Compare(A, LimitB->B)
                     : Compare(A, LimitB->A) || Compare(A, LimitB->B)))
    return true;
  if (auto *Choice = dyn_cast<SelectInst>(A); Choice && !LimitA)
    return Compare(Choice->getTrueValue(), B) &&
           Compare(Choice->getFalseValue(), B);
  auto *Choice = dyn_cast<SelectInst>(B);
  return Choice && !LimitB && Compare(A, Choice->getTrueValue()) &&
         Compare(A, Choice->getFalseValue());
}

static bool isAtLeast(Value *A, Value *B, bool IsSigned, const DataLayout &DL) {
  unsigned Budget = 100;
  return !isa<Constant>(A) && !isa<Constant>(B) &&
         isAtLeast(A, B, IsSigned, DL, Budget);
}

//===----------------------------------------------------------------------===//
// Ranges
//===----------------------------------------------------------------------===//

static ConstantRange getFullRange(const Value &V) {
  return ConstantRange::getFull(V.getType()->getScalarSizeInBits());
}

ConstantRange InductiveRanges::getLeafRange(const Value &V) const {
  const KnownBits Bits = computeKnownBits(&V, DL);
  if (isa<UndefValue>(V) || Bits.hasConflict())
    return getFullRange(V);
  return ConstantRange::fromKnownBits(Bits, /*IsSigned=*/false)
      .intersectWith(getIntegerRange(V));
}

InductiveRanges::Node InductiveRanges::createNode(Instruction &I) {
  Node N{&I, {}};
  const BasicBlock &Block = *I.getParent();
  if (auto *Phi = dyn_cast<PHINode>(&I)) {
    for (const unsigned K : seq(0u, Phi->getNumIncomingValues()))
      N.Operands.push_back(getOperand(*Phi->getIncomingValue(K),
                                      *Phi->getIncomingBlock(K), &Block));
    return N;
  }
  if (auto *Select = dyn_cast<SelectInst>(&I)) {
    N.Operands = {getArm(*Select, true), getArm(*Select, false)};
    return N;
  }
  for (Value *Operand : I.operands())
    if (!isa<Function>(Operand))
      N.Operands.push_back(getOperand(*Operand, Block));
  if (I.getOpcode() == Instruction::Sub)
    for (const bool IsSigned : {false, true})
      (IsSigned ? N.IsSignedOrdered : N.IsOrdered) =
          isAtLeast(I.getOperand(0), I.getOperand(1), IsSigned, DL) ||
          any_of(N.Operands[0].Conditions, [&](const Condition &C) {
            return C.second == I.getOperand(1) &&
                   (IsSigned ? C.first == CmpInst::ICMP_SGT ||
                                   C.first == CmpInst::ICMP_SGE
                             : C.first == CmpInst::ICMP_UGT ||
                                   C.first == CmpInst::ICMP_UGE);
          });
  return N;
}

/// Adds the instructions that \p V depends on, operands first.
void InductiveRanges::collect(Value &V, SmallVectorImpl<Node> &Nodes) {
  if (Ranges.count(&V))
    return;
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || !dependsOnOperands(*I) || NumOpen + Nodes.size() >= MaxNodes) {
    Ranges.insert({&V, getLeafRange(V)});
    return;
  }
  Ranges.insert(
      {&V, ConstantRange::getEmpty(V.getType()->getScalarSizeInBits())});
  ++NumOpen;
  Node N = createNode(*I);
  for (const Operand &O : N.Operands)
    collect(O, Nodes);
  --NumOpen;
  Nodes.push_back(std::move(N));
}

void InductiveRanges::collect(const Operand &O, SmallVectorImpl<Node> &Nodes) {
  collect(*O.V, Nodes);
  for (const Condition &C : O.Conditions)
    collect(*C.second, Nodes);
  if (O.Definition)
    for (const Operand &Of : O.Definition->Operands)
      collect(Of, Nodes);
}

ConstantRange InductiveRanges::getRange(const Operand &O) const {
  ConstantRange Range = Ranges.find(O.V)->second;
  if (O.Definition)
    Range =
        Range.intersectWith(computeRange(*O.Definition), ConstantRange::Signed);
  for (const auto &[Predicate, Other] : O.Conditions)
    Range = Range.intersectWith(ConstantRange::makeAllowedICmpRegion(
                                    Predicate, Ranges.find(Other)->second),
                                CmpInst::isSigned(Predicate)
                                    ? ConstantRange::Signed
                                    : ConstantRange::Unsigned);
  return Range;
}

/// Extends the range \p Old of a PHI, which grows to \p New, to a power of two.
static ConstantRange widen(const ConstantRange &Old, const ConstantRange &New) {
  const unsigned Width = Old.getBitWidth();
  const ConstantRange All = Old.unionWith(New, ConstantRange::Signed);
  const APInt Min = All.getSignedMin(), Max = All.getSignedMax();
  APInt First = Min, Last = Max;
  if (Min.slt(Old.getSignedMin()))
    First = Min.isNegative() ? APInt::getSignedMinValue(Width)
                             : APInt::getZero(Width);
  if (Max.sgt(Old.getSignedMax())) {
    Last = APInt::getSignedMaxValue(Width);
    for (const unsigned Bits : {8, 16, 32})
      if (Bits < Width && Max.getActiveBits() <= Bits) {
        Last = APInt::getLowBitsSet(Width, Bits);
        break;
      }
  }
  return ConstantRange::getNonEmpty(First, Last + 1);
}

/// The range of a product that doesn't overflow.
static ConstantRange multiply(const ConstantRange &X, const ConstantRange &Y,
                              const OverflowingBinaryOperator &Product) {
  ConstantRange Range = X.multiply(Y);
  if (Product.hasNoSignedWrap())
    Range = Range.intersectWith(X.smul_sat(Y), ConstantRange::Signed);
  if (Product.hasNoUnsignedWrap())
    Range = Range.intersectWith(X.umul_sat(Y), ConstantRange::Unsigned);
  return Range;
}

ConstantRange InductiveRanges::computeRange(const Node &N) const {
  const Instruction &I = *N.I;
  const unsigned Width = I.getType()->getScalarSizeInBits();
  if (isa<PHINode, SelectInst>(I)) {
    ConstantRange Range = ConstantRange::getEmpty(Width);
    for (const Operand &O : N.Operands)
      Range = Range.unionWith(getRange(O), ConstantRange::Signed);
    return Range;
  }
  const ConstantRange X = getRange(N.Operands[0]);
  if (const auto *Cast = dyn_cast<CastInst>(&I))
    return X.castOp(Cast->getOpcode(), Width);
  const ConstantRange Y = getRange(N.Operands[1]);
  if (X.isEmptySet() || Y.isEmptySet())
    return ConstantRange::getEmpty(Width);
  if (const auto *Limit = dyn_cast<MinMaxIntrinsic>(&I))
    return ConstantRange::intrinsic(Limit->getIntrinsicID(), {X, Y});
  const auto Opcode = cast<BinaryOperator>(I).getOpcode();
  const auto *Overflowing = dyn_cast<OverflowingBinaryOperator>(&I);
  if (Opcode == Instruction::Mul)
    return multiply(X, Y, *Overflowing);
  if (!Overflowing)
    return X.binaryOp(Opcode, Y);
  unsigned Flags = 0;
  if (Overflowing->hasNoSignedWrap())
    Flags |= OverflowingBinaryOperator::NoSignedWrap;
  if (Overflowing->hasNoUnsignedWrap())
    Flags |= OverflowingBinaryOperator::NoUnsignedWrap;
  if (Opcode == Instruction::Sub) {
    if (N.IsOrdered || (N.IsSignedOrdered && Y.isAllNonNegative()))
      Flags |= OverflowingBinaryOperator::NoUnsignedWrap;
    if (N.IsSignedOrdered && Overflowing->hasNoSignedWrap())
      return X.subWithNoWrap(Y, Flags, ConstantRange::Signed)
          .intersectWith(ConstantRange::getNonEmpty(
              APInt::getZero(Width), APInt::getSignedMinValue(Width)));
  }
  return X.overflowingBinaryOp(Opcode, Y, Flags);
}

void InductiveRanges::solve(ArrayRef<Node> Nodes) {
  constexpr unsigned FirstRounds = 2, MaxRounds = 16, LastRounds = 2;
  bool IsOpen = true;
  for (unsigned Round = 0; IsOpen && Round != MaxRounds; ++Round) {
    IsOpen = false;
    for (const Node &N : Nodes) {
      const ConstantRange New = computeRange(N);
      ConstantRange &Range = Ranges.find(N.I)->second;
      if (Range.contains(New))
        continue;
      IsOpen = true;
      Range = isa<PHINode>(N.I) && Round >= FirstRounds
                  ? widen(Range, New)
                  : Range.unionWith(New, ConstantRange::Signed);
    }
  }
  if (IsOpen) {
    for (const Node &N : Nodes)
      Ranges.find(N.I)->second = getLeafRange(*N.I);
    return;
  }
  for (unsigned Round = 0; Round != LastRounds; ++Round)
    for (const Node &N : Nodes) {
      ConstantRange &Range = Ranges.find(N.I)->second;
      Range = Range.intersectWith(computeRange(N), ConstantRange::Signed);
    }
}

ConstantRange InductiveRanges::get(Value &V, const Instruction &User) {
  const Operand O = getOperand(V, *User.getParent());
  SmallVector<Node, 16> Nodes;
  collect(O, Nodes);
  solve(Nodes);
  const ConstantRange Range = getRange(O);
  // Only unreachable code has no value at all.
  return Range.isEmptySet() ? getFullRange(V) : Range;
}

//===----------------------------------------------------------------------===//
// Variable divisors
//===----------------------------------------------------------------------===//

bool InductiveRanges::isReduced(Value &V, Value &Divisor, bool IsSigned,
                                const Instruction &User) {
  constexpr unsigned MaxVisited = 16;
  using Place = std::tuple<Value *, const BasicBlock *, const BasicBlock *>;
  SmallSetVector<Place, 8> Places;
  Places.insert({&V, User.getParent(), nullptr});
  for (unsigned N = 0; N != Places.size(); ++N) {
    const auto [X, Block, Successor] = Places[N];
    Value *Dividend;
    if (match(X, m_Zero()) ||
        (!IsSigned && match(X, m_URem(m_Value(), m_Specific(&Divisor)))) ||
        (match(X, m_SRem(m_Value(Dividend), m_Specific(&Divisor))) &&
         get(*Dividend, *cast<Instruction>(X)).isAllNonNegative()))
      continue;
    const auto IsLimit = [&, X = X](const Condition &C) {
      return C.second == &Divisor &&
             (C.first == CmpInst::ICMP_ULT
                  ? !IsSigned
                  : C.first == CmpInst::ICMP_SLT && isa<Instruction>(X) &&
                        get(*X, *cast<Instruction>(X)).isAllNonNegative());
    };
    if (any_of(getOperand(*X, *Block, Successor).Conditions, IsLimit))
      continue;
    // A divisor that changes in the loop of a PHI may have been larger before.
    auto *Phi = dyn_cast<PHINode>(X);
    const auto *Definition = dyn_cast<Instruction>(&Divisor);
    if (!Phi || Places.size() > MaxVisited ||
        (Definition &&
         !DT.properlyDominates(Definition->getParent(), Phi->getParent())))
      return false;
    for (const unsigned K : seq(0u, Phi->getNumIncomingValues()))
      Places.insert({Phi->getIncomingValue(K), Phi->getIncomingBlock(K),
                     Phi->getParent()});
  }
  return true;
}
