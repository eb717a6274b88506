//===- RoundingConversions.cpp - Floating-point numbers become integers ---===//

#include "CodeGen/Prepare/Selection/RoundingConversions.h"
#include "Arith/HalfFloat.h"
#include "IR/Intrinsics/Conversions.h"
#include "llvm/ADT/APSInt.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

/// Relaxed mathematics have no flag against NaNs, so that programs can still
/// ask for them.
bool KGPU::ignoresNaN(FastMathFlags Flags) {
  return Flags.noNaNs() || (Flags.approxFunc() && Flags.allowReassoc());
}

static CallInst *call(IRBuilderBase &B, unsigned Id, ArrayRef<Type *> Types,
                      ArrayRef<Value *> Arguments) {
  return B.CreateCall(
      KGPU::getDeclaration(B.GetInsertBlock()->getModule(), Id, Types),
      Arguments);
}

/// How a conversion rounds that does what \p Id does; toward zero where none
/// does.
static KGPURounding getRounding(unsigned Id) {
  switch (Id) {
  case Intrinsic::kgpu_roundne:
    return RoundNearestEven;
  case Intrinsic::kgpu_fceil:
    return RoundTowardPositive;
  case Intrinsic::kgpu_floor:
    return RoundTowardNegative;
  default:
    return RoundTowardZero;
  }
}

/// One instruction that gives an integer of 16 or 32 bits.
static Value *convert(IRBuilderBase &B, Value *X, unsigned Width, bool IsSigned,
                      bool Saturates, KGPURounding Rounding) {
  return call(
      B,
      KGPU::getConversionToInteger(X->getType()->isHalfTy(), Width, IsSigned),
      {B.getIntNTy(Width), X->getType()},
      {X, B.getInt1(Saturates), B.getInt8(Rounding)});
}

//===----------------------------------------------------------------------===//
// Numbers that are kept between two others
//===----------------------------------------------------------------------===//

namespace {
struct Clamp {
  const CallInst *Inner = nullptr;
  const APFloat *Low = nullptr, *High = nullptr;
};

/// The integers that remain of a clamped number.
struct Range {
  Range(const Clamp &Numbers, unsigned Width, bool IsSigned);
  bool isWhole() const { return HasFirst && HasLast; }

  APSInt First, Last;
  /// Whether those are the first and the last one of the type.
  bool HasFirst, HasLast;
  /// Whether the type has room for both. If not, they are its own ends.
  bool IsExact = true;
};
} // namespace

/// The operand of \p Limit that is its constant. Only zeros come first.
static unsigned getConstantOperand(const CallInst &Limit) {
  return !isa<Constant>(Limit.getArgOperand(0));
}

static Value *getLimited(const CallInst &Limit) {
  return Limit.getArgOperand(!getConstantOperand(Limit));
}

/// The call of \p Id by which \p V stays above or below a constant limit.
static const CallInst *matchLimit(const Value *V, unsigned Id,
                                  const APFloat *&Limit) {
  const auto *Call = dyn_cast<CallInst>(V);
  return Call && KGPU::getIntrinsicID(*Call) == Id && V->hasOneUse() &&
                 match(Call->getArgOperand(getConstantOperand(*Call)),
                       m_APFloat(Limit))
             ? Call
             : nullptr;
}

static Clamp matchClamp(const Value *V) {
  Clamp C;
  if (const auto *Outer = matchLimit(V, Intrinsic::kgpu_min, C.High))
    C.Inner = matchLimit(getLimited(*Outer), Intrinsic::kgpu_max, C.Low);
  else if (const auto *Outer = matchLimit(V, Intrinsic::kgpu_max, C.Low))
    C.Inner = matchLimit(getLimited(*Outer), Intrinsic::kgpu_min, C.High);
  return C;
}

Range::Range(const Clamp &Numbers, unsigned Width, bool IsSigned)
    : First(Width, !IsSigned), Last(Width, !IsSigned) {
  const APSInt Smallest = APSInt::getMinValue(Width, !IsSigned),
               Largest = APSInt::getMaxValue(Width, !IsSigned);
  const auto Convert = [&](const APFloat &Limit, APSInt &Result) {
    bool IsWhole;
    if (Limit.convertToInteger(Result, APFloat::rmTowardZero, &IsWhole) !=
        APFloat::opInvalidOp)
      return;
    Result = Limit.isNegative() ? Smallest : Largest;
    IsExact = false;
  };
  Convert(*Numbers.Low, First);
  Convert(*Numbers.High, Last);
  HasFirst = First == Smallest;
  HasLast = Last == Largest;
}

/// Whether \p I may make 0 of a NaN, as a conversion alone does, and not what
/// \p Inner, the first limit, makes of it.
static bool canConvertNaN(const CastInst &I, const CallInst &Inner) {
  const APFloat &Limit =
      cast<ConstantFP>(Inner.getArgOperand(getConstantOperand(Inner)))
          ->getValue();
  APSInt Whole(I.getType()->getIntegerBitWidth(), isa<FPToUIInst>(I));
  bool IsWhole;
  // Numbers outside of the integers may become any.
  return Limit.isZero() ||
         Limit.convertToInteger(Whole, APFloat::rmTowardZero, &IsWhole) ==
             APFloat::opInvalidOp ||
         KGPU::ignoresNaN(Inner.getFastMathFlags()) ||
         isKnownNeverNaN(getLimited(Inner), nullptr);
}

/// A conversion itself can stop at the ends of the integers.
static Value *joinLimits(IRBuilderBase &B, const CastInst &I) {
  const Clamp Numbers = matchClamp(I.getOperand(0));
  unsigned Width = std::max(I.getType()->getIntegerBitWidth(), 16u);
  if (!Numbers.Inner || Width > 32 || !canConvertNaN(I, *Numbers.Inner) ||
      !(*Numbers.Low <= *Numbers.High))
    return nullptr;
  const bool IsSigned = isa<FPToSIInst>(I) && !Numbers.Low->isZero();
  Range Integers(Numbers, 16, IsSigned);
  if (Integers.IsExact && Integers.isWhole())
    Width = 16;
  else
    Integers = Range(Numbers, Width, IsSigned);
  if (!Integers.HasFirst && !Integers.HasLast)
    return nullptr;
  Value *Whole = convert(B, getLimited(*Numbers.Inner), Width, IsSigned,
                         /*Saturates=*/true, RoundTowardZero);
  const auto Limit = [&](unsigned Id, const APSInt &Number) {
    Whole = call(B, Id, Whole->getType(), {Whole, B.getInt(Number)});
  };
  if (!Integers.HasFirst)
    Limit(IsSigned ? Intrinsic::kgpu_imax : Intrinsic::kgpu_umax,
          Integers.First);
  if (!Integers.HasLast)
    Limit(IsSigned ? Intrinsic::kgpu_imin : Intrinsic::kgpu_umin,
          Integers.Last);
  return B.CreateIntCast(Whole, I.getType(), IsSigned);
}

Value *KGPU::foldIntoConversion(IRBuilderBase &B, const CastInst &I) {
  const auto *Whole = dyn_cast<CallInst>(I.getOperand(0));
  const KGPURounding Rounding =
      Whole ? getRounding(getIntrinsicID(*Whole)) : RoundTowardZero;
  const unsigned Width = I.getType()->getIntegerBitWidth();
  if (Rounding == RoundTowardZero || (Width != 16 && Width != 32))
    return joinLimits(B, I);
  return convert(B, Whole->getArgOperand(0), Width, isa<FPToSIInst>(I),
                 /*Saturates=*/false, Rounding);
}
