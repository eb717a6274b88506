//===- PavixALU.cpp - Emulate the ALU, bit for bit ------------------------===//

#include "Arith/PavixALU.h"
#include "Arith/EFU.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
#include <cmath>
#include <limits>

using llvm::bit_cast;

namespace PavixALU {

//===----------------------------------------------------------------------===//
// Unary operations
//===----------------------------------------------------------------------===//

static const float QuietNaN = bit_cast<float>(0x7FC00000u);

// Computes the results of ALU instructions on the host, down to NaNs, signed zeros and denormals.
// Float operations compute a value and pass it through the saturation below; many half operations
// widen the operand, run the float version and narrow the result. Conversions handle NaN and
// out-of-range values before they look at the rounding mode, so an unknown mode matters only for
// the remaining values. The functions keep no state.
static float saturated(float X, bool Saturate) {
  if (!Saturate)
    return X;
  // NaN and -0 return +0.
  return X > 0.0f ? std::min(X, 1.0f) : 0.0f;
}

template <float (*Operation)(float, bool)>
static kfloat16 inFloat(kfloat16 X, bool Saturate) {
  // The default kfloat16 rounds toward zero. Saturation happens in float, before the result is
  // narrowed and its denormals are flushed.
  return kfloat16().convFromFloat(Operation(X.convToFloat(), Saturate), false);
}

float kfabs(float X) { return FPUtility::setSign(X, 0); }

float sign_f32(float X) {
  // Without this test, copysign would return 1 or -1 for a NaN.
  if (std::isnan(X))
    return 0.0f;
  return X == 0.0f ? X : std::copysign(1.0f, X);
}

// Works on the bits, so a denormal counts as nonzero and returns 1 or -1. Magnitudes above 0x7C00,
// the pattern of infinity, are NaNs.
kfloat16 sign_f16(kfloat16 X) {
  const uint16_t Magnitude = X.bits & 0x7FFF;
  if (Magnitude == 0)
    return X;
  if (Magnitude > 0x7C00)
    return kfloat16();
  return kfloat16::fromBits(X.bits & 0x8000 ? 0xBC00 : 0x3C00);
}

float clamp_f32(float X, bool Saturate) { return saturated(X, Saturate); }

kfloat16 clamp_f16(kfloat16 X, bool Saturate) {
  // On the bit pattern, so that denormals are preserved.
  if (Saturate) {
    const float Value = X.convToFloat();
    // The negated comparison also catches NaN, which becomes +0 like negative values and -0.
    if (!(Value > 0.0f))
      X.bits = 0;
    else if (Value > 1.0f)
      X.bits = 0x3C00;
  }
  return X;
}

/// Rounds to the nearest integer. \p TieUp returns whether a tie rounds up from
/// \p Floor.
template <typename TieRule>
static float roundToNearest(float X, TieRule TieUp) {
  if (std::isnan(X))
    return QuietNaN;
  // Rounding the magnitude makes ties symmetric around zero. The sign is restored at the end, so
  // -0.3 returns -0.
  const float Magnitude = std::fabs(X), Floor = std::floor(Magnitude);
  float Result;
  // The subtraction is exact, so this finds precisely the ties. For infinity the difference is
  // NaN, and the other branch returns infinity again.
  if (Magnitude - Floor == 0.5f)
    Result = TieUp(Floor) ? Floor + 1.0f : Floor;
  else
    // In double, since 0.49999997f + 0.5f is 1 in float.
    Result = float(std::floor(double(Magnitude) + 0.5));
  return std::copysign(Result, X);
}

// Ties go up in magnitude, so 2.5 becomes 3 and -2.5 becomes -3.
float rndaz_f32(float X, bool Saturate) {
  return saturated(roundToNearest(X, [](float) { return true; }), Saturate);
}

// A tie rounds up only from an odd Floor: 2.5 becomes 2, but 3.5 becomes 4.
float rndne_f32(float X, bool Saturate) {
  // In a tie, Floor has fewer than 24 bits.
  return saturated(
      roundToNearest(X, [](float Floor) { return int32_t(Floor) & 1; }),
      Saturate);
}

// Replaces each NaN by the same quiet one, so that no payload or sign of the operand gets through.
// Saturation follows the rounding, so the saturated result is either 0 or 1. The same holds for
// floor and ceil.
float trunc_f32(float X, bool Saturate) {
  return saturated(std::isnan(X) ? QuietNaN : std::trunc(X), Saturate);
}
float floor_f32(float X, bool Saturate) {
  return saturated(std::isnan(X) ? QuietNaN : std::floor(X), Saturate);
}
float ceil_f32(float X, bool Saturate) {
  return saturated(std::isnan(X) ? QuietNaN : std::ceil(X), Saturate);
}

// The EFU result is saturated like any other, so with Saturate a NaN from the unit becomes +0.
#define KCLC_ELEMENTARY(NAME, UNIT)                                            \
  float NAME##_f32(float X, bool Saturate) {                                   \
    return saturated(EFU::UNIT(X), Saturate);                                  \
  }
KCLC_ELEMENTARY(rcp, rcp)
KCLC_ELEMENTARY(rsq, rsq)
KCLC_ELEMENTARY(ksqrt, sqrt)
KCLC_ELEMENTARY(ksin, sin)
KCLC_ELEMENTARY(kcos, cos)
KCLC_ELEMENTARY(klog2, log2)
KCLC_ELEMENTARY(kexp2, exp2)
#undef KCLC_ELEMENTARY

#define KCLC_HALF(NAME)                                                        \
  kfloat16 NAME##_f16(kfloat16 X, bool Saturate) {                             \
    return inFloat<NAME##_f32>(X, Saturate);                                   \
  }
KCLC_HALF(trunc)
KCLC_HALF(floor)
KCLC_HALF(ceil)
KCLC_HALF(rndaz)
KCLC_HALF(rndne)
KCLC_HALF(rcp)
KCLC_HALF(ksqrt)
KCLC_HALF(ksin)
KCLC_HALF(kcos)
#undef KCLC_HALF

// The unit has separate tables for half precision.
#define KCLC_ELEMENTARY_HALF(NAME, UNIT)                                       \
  kfloat16 NAME##_f16(kfloat16 X, bool Saturate) {                             \
    return clamp_f16(kfloat16::fromBits(EFU::UNIT(X.bits)), Saturate);         \
  }
KCLC_ELEMENTARY_HALF(rsq, rsqh)
KCLC_ELEMENTARY_HALF(klog2, log2h)
KCLC_ELEMENTARY_HALF(kexp2, exp2h)
#undef KCLC_ELEMENTARY_HALF

//===----------------------------------------------------------------------===//
// Float to integer
//===----------------------------------------------------------------------===//

static constexpr uint32_t UnknownRounding = 0xCDCDCDCD;

/// Converts \p X, which is in the range of 64 bits, to an integer.
static int64_t toInteger(float X, uint8_t Rounding) {
  switch (Rounding) {
  case RoundTowardZero:
    return int64_t(X);
  case RoundNearestEven:
    return int64_t(rndne_f32(X, false));
  case RoundTowardPositive:
    return int64_t(std::ceil(X));
  case RoundTowardNegative:
    return int64_t(std::floor(X));
  default:
    // The cast to a signed type extends the sign, but both callers keep just the low 32 bits and
    // get 0xCDCDCDCD.
    return int32_t(UnknownRounding);
  }
}

int32_t f32_2_s32(float X, bool, uint8_t Rounding) {
  if (std::isnan(X))
    return 0;
  // Tested before rounding, since casting a larger value to an integer would be undefined. Floats
  // just below 2^31 are already integers, so rounding can't leave the range afterwards. -2^31 also
  // takes this path, and its result is exact.
  if (std::fabs(X) >= 0x1p31f)
    return X < 0 ? std::numeric_limits<int32_t>::min()
                 : std::numeric_limits<int32_t>::max();
  return int32_t(toInteger(X, Rounding));
}

uint32_t f32_2_u32(float X, bool, uint8_t Rounding) {
  // Every value with a sign bit returns 0 before the rounding mode is examined, so -0.5 gives 0
  // even when rounding toward negative.
  if (std::signbit(X) || std::isnan(X))
    return 0;
  if (X >= 0x1p32f)
    return std::numeric_limits<uint32_t>::max();
  return uint32_t(toInteger(X, Rounding));
}

// Finite halves reach 65504, which fits 32 bits, so the narrower range needs its own clamp. It
// also applies to the pattern for unknown rounding modes, which is negative as an int32_t and ends
// up as -32768.
int16_t f16_2_s16(kfloat16 X, bool Saturate, uint8_t Rounding) {
  return std::clamp(f32_2_s32(X.convToFloat(), Saturate, Rounding), -32768,
                    32767);
}

uint16_t f16_2_u16(kfloat16 X, bool Saturate, uint8_t Rounding) {
  // The pattern for unknown rounding modes exceeds the range too, and becomes 65535.
  return std::min(f32_2_u32(X.convToFloat(), Saturate, Rounding), 65535u);
}

//===----------------------------------------------------------------------===//
// To float and half
//===----------------------------------------------------------------------===//

float f16_2_f32(kfloat16 X, bool, uint8_t) { return X.convToFloat(); }

// The mode is passed on unchecked: an unknown one truncates, but returns a signed zero on
// overflow. Denormal results are flushed, unlike in the Mk3 version.
kfloat16 f32_2_f16(float X, bool, uint8_t Rounding) {
  return kfloat16(Rounding).convFromFloat(X, false);
}

float u16_2_f32(uint16_t X, bool, uint8_t) { return X; }
float s16_2_f32(int16_t X, bool, uint8_t) { return X; }

static float integerToFloat(uint32_t Magnitude, bool Negative,
                            uint8_t Rounding) {
  // Rounds to 24 bits first, so that the conversion itself is exact.
  const unsigned Length = 32 - llvm::countLeadingZeros(Magnitude);
  // Zero has length 0 and needs no shift, nor does any magnitude below 2^24.
  const unsigned Shift = Length > 24 ? Length - 24 : 0;
  // Kept has 64 bits because a carry can reach 2^32: 0xFFFFFFFF has Shift 8 and Kept 0xFFFFFF,
  // which rounds up to 0x1000000, and shifting back gives 2^32.
  uint64_t Kept = Magnitude >> Shift;
  if (Shift) {
    const uint32_t Discarded = Magnitude & ((1u << Shift) - 1);
    const uint32_t Halfway = 1u << (Shift - 1);
    if (Rounding == RoundNearestEven)
      Kept += Discarded > Halfway || (Discarded == Halfway && (Kept & 1));
    else if (Rounding == RoundTowardPositive)
      Kept += Discarded && !Negative;
    else if (Rounding == RoundTowardNegative)
      Kept += Discarded && Negative;
  }
  // After a carry Kept is at most 2^24, a power of two, so this conversion is still exact.
  const float Value = float(Kept << Shift);
  return Negative ? -Value : Value;
}

static kfloat16 integerToHalf(uint32_t Magnitude, bool Negative,
                              uint8_t Rounding) {
  // The largest half is 65504, so this is the first integer beyond it.
  constexpr uint32_t FirstOverflow = 65505;
  // This includes RoundAwayFromZero, which convFromFloat() would obey but which is no valid mode
  // for integers.
  if (Rounding > RoundTowardNegative) {
    // convFromFloat() can't do this: it treats only values from 2^16 as overflow for unknown
    // modes, and would truncate 65505 to 65504 instead of returning zero.
    if (Magnitude >= FirstOverflow)
      return kfloat16::fromBits(Negative ? 0x8000 : 0);
    Rounding = RoundTowardZero;
  }
  // Exact for all values that don't overflow half precision.
  const float Value = float(Magnitude);
  return f32_2_f16(Negative ? -Value : Value, false, Rounding);
}

static uint32_t magnitude(int32_t X) {
  // Negating as unsigned avoids signed overflow for the smallest integer, whose magnitude is 2^31.
  return X < 0 ? 0u - uint32_t(X) : uint32_t(X);
}

float u32_2_f32(uint32_t X, bool, uint8_t Rounding) {
  return integerToFloat(X, false, Rounding);
}
float s32_2_f32(int32_t X, bool, uint8_t Rounding) {
  return integerToFloat(magnitude(X), X < 0, Rounding);
}
kfloat16 u16_2_f16(uint16_t X, bool, uint8_t Rounding) {
  return integerToHalf(X, false, Rounding);
}
kfloat16 s16_2_f16(int16_t X, bool, uint8_t Rounding) {
  return integerToHalf(magnitude(X), X < 0, Rounding);
}
kfloat16 u32_2_f16(uint32_t X, bool, uint8_t Rounding) {
  return integerToHalf(X, false, Rounding);
}
kfloat16 s32_2_f16(int32_t X, bool, uint8_t Rounding) {
  return integerToHalf(magnitude(X), X < 0, Rounding);
}

//===----------------------------------------------------------------------===//
// Integer to integer
//===----------------------------------------------------------------------===//

template <typename To, typename From>
static To integerToInteger(From X, bool Saturate) {
  if (!Saturate)
    return To(X);
  using Limits = std::numeric_limits<To>;
  // An int64_t holds the ranges of all the 16-bit and 32-bit types, signed or not, so the
  // comparison can't change the value. With Saturate, s32 -1 becomes 0 as u32, and u32 0xFFFFFFFF
  // becomes 0x7FFFFFFF as s32.
  return To(std::clamp<int64_t>(X, Limits::min(), Limits::max()));
}

#define KCLC_CONVERSION(NAME, FROM, TO)                                        \
  TO NAME(FROM X, bool Saturate, uint8_t) {                                    \
    return integerToInteger<TO>(X, Saturate);                                  \
  }
KCLC_CONVERSION(u32_2_s32, uint32_t, int32_t)
KCLC_CONVERSION(u32_2_u16, uint32_t, uint16_t)
KCLC_CONVERSION(u32_2_s16, uint32_t, int16_t)
KCLC_CONVERSION(s32_2_u32, int32_t, uint32_t)
KCLC_CONVERSION(s32_2_u16, int32_t, uint16_t)
KCLC_CONVERSION(s32_2_s16, int32_t, int16_t)
KCLC_CONVERSION(s16_2_u16, int16_t, uint16_t)
KCLC_CONVERSION(s16_2_u32, int16_t, uint32_t)
KCLC_CONVERSION(s16_2_s32, int16_t, int32_t)
KCLC_CONVERSION(u16_2_s16, uint16_t, int16_t)
KCLC_CONVERSION(u16_2_s32, uint16_t, int32_t)
KCLC_CONVERSION(u16_2_u32, uint16_t, uint32_t)
#undef KCLC_CONVERSION

//===----------------------------------------------------------------------===//
// Operations as the first generation defined them
//===----------------------------------------------------------------------===//

kfloat16 Mk3::f32_2_f16(float X, bool, uint8_t Rounding) {
  return kfloat16(Rounding).convFromFloat(X, true);
}

kfloat16 Mk3::f2hpd(float X, uint8_t Rounding) {
  // Inside a member of Mk3, the name finds Mk3::f32_2_f16 first, so denormal results are preserved
  // here as well.
  return f32_2_f16(X, false, Rounding);
}

// Keeps the sign, although comparisons treat both zeros as equal.
static float withoutDenormal(float X) {
  return std::fpclassify(X) == FP_SUBNORMAL ? std::copysign(0.0f, X) : X;
}

static bool holds(int Condition, float A, float B) {
  switch (Condition) {
  case Mk3::Less:
    return A < B;
  case Mk3::LessEqual:
    return A <= B;
  case Mk3::Greater:
    return A > B;
  case Mk3::GreaterEqual:
    return A >= B;
  case Mk3::Equal:
    return A == B;
  case Mk3::NotEqual:
    return A != B;
  default:
    return false;
  }
}

bool Mk3::cmps_f32(float A, float B, bool Negate, int Condition,
                   bool FlushDenormals) {
  // With flushing, 1e-40 equals 0 and is not greater than it.
  if (FlushDenormals) {
    A = withoutDenormal(A);
    B = withoutDenormal(B);
  }
  // Negate inverts the finished result, including that for NaN. A negated Less is therefore true
  // for a NaN operand, whereas GreaterEqual is false.
  return holds(Condition, A, B) != Negate;
}

} // namespace PavixALU
