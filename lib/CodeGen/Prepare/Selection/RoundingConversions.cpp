//===- RoundingConversions.cpp - Fold rounding into conversions -----------===//

#include "CodeGen/Prepare/Selection/RoundingConversions.h"
#include "Arith/HalfFloat.h"
#include "Chip/NaNSemantics.h"
#include "IR/Intrinsics/Conversions.h"
#include "llvm/ADT/APSInt.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static CallInst *call(IRBuilderBase &B, unsigned Id, ArrayRef<Type *> Types,
                      ArrayRef<Value *> Arguments) {
  return B.CreateCall(
      KGPU::getDeclaration(B.GetInsertBlock()->getModule(), Id, Types),
      Arguments);
}

/// Returns the rounding mode with which a conversion does the same as \p Id, or
/// RoundTowardZero if there is none.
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

/// Emits a conversion to an integer of 16 or 32 bits.
static Value *convert(IRBuilderBase &B, Value *X, unsigned Width, bool IsSigned,
                      bool Saturates, KGPURounding Rounding) {
  return call(
      B,
      KGPU::getConversionToInteger(X->getType()->isHalfTy(), Width, IsSigned),
      {B.getIntNTy(Width), X->getType()},
      {X, B.getInt1(Saturates), B.getInt8(Rounding)});
}

//===----------------------------------------------------------------------===//
// Clamped values
//===----------------------------------------------------------------------===//

namespace {
struct Clamp {
  const CallInst *Inner = nullptr;
  const APFloat *Low = nullptr, *High = nullptr;
};

/// The integers to which a clamped value can be converted.
struct Range {
  Range(const Clamp &Limits, unsigned Width, bool IsSigned);
  bool coversType() const { return StartsAtMin && EndsAtMax; }

  APSInt Min, Max;
  /// Whether Min and Max are those of the type.
  bool StartsAtMin, EndsAtMax;
  /// Whether the type can represent both limits. Otherwise they are saturated.
  bool IsExact = true;
};
} // namespace

/// Returns the operand number of the constant limit.
static unsigned getConstantOperand(const CallInst &Limit) {
  return !isa<Constant>(Limit.getArgOperand(0));
}

static Value *getLimited(const CallInst &Limit) {
  return Limit.getArgOperand(!getConstantOperand(Limit));
}

/// Returns \p V if it is a call of \p Id, a minimum or maximum, with a constant
/// \p Limit.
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

Range::Range(const Clamp &Limits, unsigned Width, bool IsSigned)
    : Min(Width, !IsSigned), Max(Width, !IsSigned) {
  const APSInt Smallest = APSInt::getMinValue(Width, !IsSigned),
               Largest = APSInt::getMaxValue(Width, !IsSigned);
  const auto Convert = [&](const APFloat &Limit, APSInt &Result) {
    bool IsInteger;
    if (Limit.convertToInteger(Result, APFloat::rmTowardZero, &IsInteger) !=
        APFloat::opInvalidOp)
      return;
    Result = Limit.isNegative() ? Smallest : Largest;
    IsExact = false;
  };
  Convert(*Limits.Low, Min);
  Convert(*Limits.High, Max);
  StartsAtMin = Min == Smallest;
  EndsAtMax = Max == Largest;
}

/// Whether \p I may convert a NaN to 0, as it does without clamping. \p Inner,
/// the first limit, returns a number for it.
static bool canConvertNaN(const CastInst &I, const CallInst &Inner) {
  const APFloat &Limit =
      cast<ConstantFP>(Inner.getArgOperand(getConstantOperand(Inner)))
          ->getValue();
  APSInt Result(I.getType()->getIntegerBitWidth(), isa<FPToUIInst>(I));
  bool IsInteger;
  // Values outside of the integer type have an undefined result.
  return Limit.isZero() ||
         Limit.convertToInteger(Result, APFloat::rmTowardZero, &IsInteger) ==
             APFloat::opInvalidOp ||
         KGPU::ignoresNaN(Inner.getFastMathFlags()) ||
         isKnownNeverNaN(getLimited(Inner), nullptr);
}

/// Folds limits into a saturating conversion if they are those of an integer
/// type. Others are applied to the integer.
static Value *foldClamp(IRBuilderBase &B, const CastInst &I) {
  const Clamp Limits = matchClamp(I.getOperand(0));
  unsigned Width = std::max(I.getType()->getIntegerBitWidth(), 16u);
  if (!Limits.Inner || Width > 32 || !canConvertNaN(I, *Limits.Inner) ||
      !(*Limits.Low <= *Limits.High))
    return nullptr;
  const bool IsSigned = isa<FPToSIInst>(I) && !Limits.Low->isZero();
  Range Integers(Limits, 16, IsSigned);
  if (Integers.IsExact && Integers.coversType())
    Width = 16;
  else
    Integers = Range(Limits, Width, IsSigned);
  if (!Integers.StartsAtMin && !Integers.EndsAtMax)
    return nullptr;
  Value *Result = convert(B, getLimited(*Limits.Inner), Width, IsSigned,
                          /*Saturates=*/true, RoundTowardZero);
  const auto Limit = [&](unsigned Id, const APSInt &Number) {
    Result = call(B, Id, Result->getType(), {Result, B.getInt(Number)});
  };
  if (!Integers.StartsAtMin)
    Limit(IsSigned ? Intrinsic::kgpu_imax : Intrinsic::kgpu_umax, Integers.Min);
  if (!Integers.EndsAtMax)
    Limit(IsSigned ? Intrinsic::kgpu_imin : Intrinsic::kgpu_umin, Integers.Max);
  return B.CreateIntCast(Result, I.getType(), IsSigned);
}

Value *KGPU::foldIntoConversion(IRBuilderBase &B, const CastInst &I) {
  const auto *Rounded = dyn_cast<CallInst>(I.getOperand(0));
  const KGPURounding Rounding =
      Rounded ? getRounding(getIntrinsicID(*Rounded)) : RoundTowardZero;
  const unsigned Width = I.getType()->getIntegerBitWidth();
  if (Rounding == RoundTowardZero || (Width != 16 && Width != 32))
    return foldClamp(B, I);
  return convert(B, Rounded->getArgOperand(0), Width, isa<FPToSIInst>(I),
                 /*Saturates=*/false, Rounding);
}
