//===- HalfFloat.cpp - Half-precision values of the GPU -------------------===//

#include "Arith/HalfFloat.h"

// Converts between float and half on the bit patterns. Towards half, the exponent selects infinity
// or NaN, zero, overflow or a shifted significand, whose discarded bits and the rounding mode
// decide whether the magnitude grows by one. The sign stays apart until the end, so the directed
// modes have to look at it. The way back to float never rounds.
static constexpr uint16_t Infinity = 0x7C00, Largest = 0x7BFF, NaN = 0x7E00;

static uint16_t overflow(uint32_t Rounding, bool Negative) {
  switch (Rounding) {
  case RoundTowardZero:
    return Largest;
  case RoundNearestEven:
  case RoundAwayFromZero:
    return Infinity;
  case RoundTowardPositive:
    return Negative ? Largest : Infinity;
  case RoundTowardNegative:
    return Negative ? Infinity : Largest;
  // An unknown mode turns an overflow into zero, to which the caller adds the sign.
  default:
    return 0;
  }
}

static bool roundsUp(uint32_t Rounding, bool Negative, bool IsOdd,
                     uint32_t Discarded, uint32_t Halfway) {
  switch (Rounding) {
  case RoundNearestEven:
    return Discarded > Halfway || (Discarded == Halfway && IsOdd);
  case RoundTowardPositive:
    return Discarded && !Negative;
  case RoundTowardNegative:
    return Discarded && Negative;
  case RoundAwayFromZero:
    return Discarded;
  default:
    return false;
  }
}

kfloat16 &kfloat16::convFromFloat(float X, bool KeepDenormals) {
  const uint32_t Word = llvm::bit_cast<uint32_t>(X);
  const bool Negative = Word >> 31;
  const uint32_t Exponent = Word >> 23 & 0xFF;
  const uint32_t Significand = FPUtility::getMantissa(X);
  const uint16_t Sign = Negative ? 0x8000 : 0;

  if (Exponent == 255) {
    // NaN loses its sign and payload, while infinity keeps its sign.
    bits = Word & 0x7FFFFF ? NaN : Sign | Infinity;
    return *this;
  }
  if (Exponent < 103) {
    bits = Sign;
    return *this;
  }
  // These are magnitudes from 2^16. Smaller ones above 65504 can still become infinity through the
  // carry: 0x7BFF + 1 = 0x7C00.
  if (Exponent >= 143) {
    bits = Sign | overflow(Rounding, Negative);
    return *this;
  }
  // Each power of two below 2^-14 removes another bit from a denormal. A carry
  // from the fraction correctly increments the exponent.
  const bool Denormal = Exponent < 113;
  const unsigned Shift = Denormal ? 126 - Exponent : 13;
  const uint32_t Kept = Significand >> Shift;
  // Kept contains the implicit bit as 0x400, which adds one to the exponent field: 1.0 gives 0x400
  // + (14 << 10) = 0x3C00.
  uint32_t Magnitude = Denormal ? Kept : Kept + ((Exponent - 113) << 10);
  Magnitude += roundsUp(Rounding, Negative, Kept & 1,
                        Significand & ((1u << Shift) - 1), 1u << (Shift - 1));
  // This has to follow the rounding, since a denormal that rounds up to 0x400 is a normal number
  // and stays.
  if (Magnitude < 0x400 && !KeepDenormals)
    Magnitude = 0;
  bits = Sign | Magnitude;
  return *this;
}

float kfloat16::convToFloat() const {
  const uint32_t Sign = bits >> 15, Exponent = bits >> 10 & 31;
  const uint32_t Fraction = bits & 0x3FF;
  if (Exponent == 31)
    return Fraction ? llvm::bit_cast<float>(0x7FC00000u)
                    : FPUtility::buildFpRaw(Sign, 255, 0);
  if (Exponent == 0)
    return FPUtility::setSign(float(Fraction) * 0x1p-24f, Sign);
  return FPUtility::buildFpRaw(Sign, Exponent + 112, Fraction << 13);
}
