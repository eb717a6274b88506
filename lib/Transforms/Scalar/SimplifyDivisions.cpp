//===- SimplifyDivisions.cpp - Use the ranges of dividends and divisors ---===//
//
// Replaces divisions and remainders with cheaper operations if the ranges of
// their operands allow that. Checksums, modular arithmetic, ring buffers and
// binary searches have operands whose ranges only follow by induction
// (InductiveRanges.h):
//
//   %a = phi [ 1, %start ], [ %r, %loop ]
//   %s = add %a, (zext i8 %byte)       =>  %s = add %a, (zext i8 %byte)
//   %r = urem %s, 65521                    %d = add %s, -65521
//                                          %r = umin(%s, %d)
//
// Also divides by variables that are powers of two with a shift, divides
// operands that aren't negative without a sign, and small ones in 16 or 32
// bits.
//
// Without this, a loop over such sums runs up to three times as long, a binary
// search 1.4 times, and the saturation of a colour 1.9 times.
//
//===----------------------------------------------------------------------===//

#include "Analysis/InductiveRanges.h"
#include "IR/Rewrite/DivisionByConstant.h"
#include "IR/ValueSearch.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Transforms/Idioms/DivRemIdioms.h"
#include "Transforms/Scalar/ScalarPasses.h"
#include "Transforms/Scalar/WorkItemRanges.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Support/KnownBits.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace {
class SimplifyDivisions : public FunctionPass {
public:
  static char ID;
  SimplifyDivisions() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    KGPU::setPreservesCFG(AU);
  }
};

/// A division without a sign, whose operands have known ranges.
class UnsignedDivision {
public:
  UnsignedDivision(BinaryOperator &I, const ConstantRange &XRange,
                   const ConstantRange &YRange)
      : I(I), B(&I), X(I.getOperand(0)), Y(I.getOperand(1)),
        MaxX(XRange.getUnsignedMax()), MinY(YRange.getUnsignedMin()),
        MaxY(YRange.getUnsignedMax()),
        IsRemainder(I.getOpcode() == Instruction::SRem ||
                    I.getOpcode() == Instruction::URem) {}
  /// Returns the simplified result, or null.
  Value *simplify();
  Value *create() {
    return IsRemainder ? B.CreateURem(X, Y)
                       : B.CreateUDiv(X, Y, "", I.isExact());
  }

private:
  void truncateOperands(unsigned Width);
  Value *subtractOnce(Value *Sum);
  Value *simplifyInWidth();
  Value *reduceToWord();

  BinaryOperator &I;
  IRBuilder<> B;
  Value *X, *Y;
  APInt MaxX, MinY, MaxY;
  const bool IsRemainder;
};
} // namespace

char SimplifyDivisions::ID;
INITIALIZE_PASS_BEGIN(SimplifyDivisions, "kgpu-simplify-divisions",
                      "Simplify divisions by the ranges of their operands",
                      false, false)
INITIALIZE_PASS_DEPENDENCY(DominatorTreeWrapperPass)
INITIALIZE_PASS_END(SimplifyDivisions, "kgpu-simplify-divisions",
                    "Simplify divisions by the ranges of their operands", false,
                    false)

FunctionPass *llvm::createSimplifyDivisionsPass() {
  return new SimplifyDivisions;
}

void UnsignedDivision::truncateOperands(unsigned Width) {
  Type *Ty = I.getType()->getWithNewBitWidth(Width);
  X = B.CreateTrunc(X, Ty);
  Y = B.CreateTrunc(Y, Ty);
  MaxX = MaxX.trunc(Width);
  MinY = MinY.trunc(Width);
  MaxY = MaxY.trunc(Width);
}

/// Returns the remainder of \p Sum, which is less than twice the divisor.
Value *UnsignedDivision::subtractOnce(Value *Sum) {
  return B.CreateBinaryIntrinsic(
      Intrinsic::umin, Sum, B.CreateSub(Sum, B.CreateTrunc(Y, Sum->getType())));
}

Value *UnsignedDivision::simplifyInWidth() {
  constexpr unsigned Word = 32;
  const unsigned Width = MaxX.getBitWidth();
  if (MaxX.ult(MinY))
    return IsRemainder ? X : Constant::getNullValue(X->getType());
  if (MinY != MaxY || MinY.isPowerOf2())
    return nullptr;
  if (MaxX.ult(MinY.uadd_sat(MinY)))
    return IsRemainder ? subtractOnce(X)
                       : B.CreateZExt(B.CreateICmpUGE(X, Y), X->getType());
  return IsRemainder && Width > Word ? reduceToWord() : nullptr;
}

/// Adds up the digits of the dividend in base 2^n, which doesn't change its
/// remainder by 2^n - 1.
Value *UnsignedDivision::reduceToWord() {
  constexpr unsigned Word = 32;
  Type *Ty = X->getType()->getWithNewBitWidth(Word);
  const auto GetDigit = [&](unsigned First) {
    return B.CreateTrunc(B.CreateLShr(X, First), Ty);
  };
  // Also of all factors of 2^32 - 1, such as 3, 5, 255 and 65537.
  if (APInt::getLowBitsSet(MinY.getBitWidth(), Word).urem(MinY).isZero()) {
    Value *High = GetDigit(Word),
          *Sum = B.CreateAdd(B.CreateTrunc(X, Ty), High);
    Value *Carry = B.CreateZExt(B.CreateICmpULT(Sum, High), Ty);
    return B.CreateURem(B.CreateAdd(Sum, Carry), B.CreateTrunc(Y, Ty));
  }
  constexpr unsigned MinDigit = 24;
  const unsigned Digit = MinY.countTrailingOnes();
  if (!MinY.isMask() || Digit < MinDigit || Digit >= Word)
    return nullptr;
  Value *Mask = B.CreateTrunc(Y, Ty), *Sum = B.CreateAnd(GetDigit(0), Mask);
  for (unsigned First = Digit; First < MaxX.getActiveBits(); First += Digit)
    Sum = subtractOnce(B.CreateAdd(Sum, B.CreateAnd(GetDigit(First), Mask)));
  // The last sum was less than twice the divisor if the last digit was.
  return MaxX.lshr(Digit).ult(MinY) ? Sum : subtractOnce(Sum);
}

Value *UnsignedDivision::simplify() {
  const unsigned Width = MaxX.getBitWidth(),
                 Bits = std::max(MaxX.getActiveBits(), MaxY.getActiveBits());
  Type *Ty = I.getType();
  if (Width > 32 && Bits <= 32)
    truncateOperands(32);
  if (Value *Simple = simplifyInWidth())
    return B.CreateZExt(Simple, Ty);
  // Known bits are enough for the code generator.
  const auto IsVisible = [&](const Value *V) {
    return computeKnownBits(V, I.getModule()->getDataLayout())
               .countMaxActiveBits() <= 16;
  };
  if (X->getType()->getScalarSizeInBits() > 16 && Bits <= 16 &&
      !(IsVisible(X) && IsVisible(Y)))
    truncateOperands(16);
  const bool IsSigned =
      I.getOpcode() == Instruction::SRem || I.getOpcode() == Instruction::SDiv;
  if (X->getType() == Ty && !IsSigned)
    return nullptr;
  return B.CreateZExt(create(), Ty);
}

/// Whether the remainder \p I is only compared with 0, and the quotient isn't
/// needed either.
static bool isDivisibilityTest(const BinaryOperator &I) {
  return match(&I, m_IRem(m_Value(), m_Value())) &&
         KGPU::isOnlyComparedWithZero(I) &&
         none_of(I.getOperand(0)->users(), [&I](const User *U) {
           return match(U, m_IDiv(m_Specific(I.getOperand(0)), m_Value()));
         });
}

/// If the dividend of \p I is also tested for two coprime factors of \p
/// Divisor, returns one of them.
static Optional<APInt> getTestedFactor(const BinaryOperator &I,
                                       const APInt &Divisor) {
  SmallVector<APInt, 4> Factors;
  if (I.getOpcode() == Instruction::SRem && Divisor.isNegative())
    return None;
  for (const User *U : I.getOperand(0)->users()) {
    const auto *Other = dyn_cast<BinaryOperator>(U);
    const APInt *Factor;
    if (Other && Other->getOpcode() == I.getOpcode() &&
        match(Other, m_IRem(m_Specific(I.getOperand(0)), m_APInt(Factor))) &&
        Factor->ugt(1) && Factor->ult(Divisor) && isDivisibilityTest(*Other))
      Factors.push_back(*Factor);
  }
  for (const APInt &A : Factors)
    for (const APInt &B : Factors)
      if (Divisor.urem(A).isZero() && Divisor.udiv(A) == B &&
          APIntOps::GreatestCommonDivisor(A, B).isOne())
        return A;
  return None;
}

/// Lowers a divisibility test before branches are converted to selects, which
/// wouldn't pay for a remainder. A test for 15 uses those for 3 and 5.
static Value *lowerDivisibilityTest(BinaryOperator &I, bool IsSigned) {
  const APInt *Divisor;
  if (!match(I.getOperand(1), m_APInt(Divisor)) || Divisor->isZero() ||
      Divisor->abs().isPowerOf2() || I.getType()->isVectorTy() ||
      I.getType()->getIntegerBitWidth() > 32 || !isDivisibilityTest(I))
    return nullptr;
  IRBuilder<> B(&I);
  const auto IsNoMultiple = [&](const APInt &Factor) -> Value * {
    if (Factor.isPowerOf2())
      return B.CreateIsNotNull(B.CreateAnd(
          I.getOperand(0), ConstantInt::get(I.getType(), Factor - 1)));
    const auto [Index, Last] =
        KGPU::createDivisibilityTest(B, I.getOperand(0), Factor, IsSigned);
    return B.CreateICmpUGT(Index, Last);
  };
  const Optional<APInt> Factor = getTestedFactor(I, *Divisor);
  return B.CreateZExt(Factor ? B.CreateOr(IsNoMultiple(*Factor),
                                          IsNoMultiple(Divisor->udiv(*Factor)))
                             : IsNoMultiple(*Divisor),
                      I.getType());
}

/// Whether the dividend of \p I is computed from constants and induction
/// variables. It may be constant after unrolling, and then folds to an index of
/// a private array, which analyses of loops foresee for a division only.
static bool mayBecomeConstant(const BinaryOperator &I) {
  constexpr unsigned MaxVisited = 16;
  const auto Judge = [&I](const Value &V) {
    if (isa<Constant>(V))
      return KGPU::Verdict::Accepted;
    return &V != &I && isa<BinaryOperator, CastInst, PHINode>(V)
               ? KGPU::Verdict::Open
               : KGPU::Verdict::Refused;
  };
  return isa<Constant>(I.getOperand(1)) &&
         KGPU::acceptsSources(*I.getOperand(0), Judge, MaxVisited);
}

static Value *simplify(BinaryOperator &I, KGPU::InductiveRanges &Ranges) {
  const bool KeepsDivision = mayBecomeConstant(I);
  if (!KeepsDivision)
    if (Value *Simple = KGPU::rewriteDivision(I, Ranges))
      return Simple;
  const ConstantRange X = Ranges.get(*I.getOperand(0), I),
                      Y = Ranges.get(*I.getOperand(1), I);
  const bool IsSigned =
      I.getOpcode() == Instruction::SRem || I.getOpcode() == Instruction::SDiv;
  const bool IsPositive = X.isAllNonNegative() && Y.isAllNonNegative();
  if (KeepsDivision)
    return IsSigned && IsPositive ? UnsignedDivision(I, X, Y).create()
                                  : nullptr;
  if (Value *Tested = lowerDivisibilityTest(I, IsSigned && !IsPositive))
    return Tested;
  return IsSigned && !IsPositive ? nullptr
                                 : UnsignedDivision(I, X, Y).simplify();
}

static bool isDivision(const Instruction &I) {
  return I.isIntDivRem() && !isa<Constant>(I.getOperand(0));
}

bool SimplifyDivisions::runOnFunction(Function &F) {
  if (none_of(instructions(F), isDivision) || skipFunction(F))
    return false;
  // An index that was split into a row and a column is a plain one now.
  bool Changed = KGPU::addWorkItemRanges(F);
  SmallVector<BinaryOperator *, 8> Divisions;
  for (Instruction &I : instructions(F))
    if (isDivision(I))
      Divisions.push_back(cast<BinaryOperator>(&I));
  const auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  KGPU::InductiveRanges Ranges(F.getParent()->getDataLayout(), DT);
  // A result may be another division that is replaced itself.
  SmallVector<std::pair<BinaryOperator *, WeakTrackingVH>, 8> Replaced;
  for (BinaryOperator *I : Divisions)
    if (DT.isReachableFromEntry(I->getParent()))
      if (Value *Simple = simplify(*I, Ranges))
        Replaced.emplace_back(I, Simple);
  // The ranges of other operands are computed from the original divisions.
  for (const auto &[I, Simple] : Replaced)
    I->replaceAllUsesWith(Simple);
  for (const auto &[I, Simple] : Replaced)
    I->eraseFromParent();
  return Changed | !Replaced.empty();
}
