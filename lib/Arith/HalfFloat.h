//===- HalfFloat.h - Half-precision values as the GPU makes them ----------===//
//
// A half operand is widened exactly to float, the operation runs in float, and
// the result is narrowed back. Only that narrowing rounds, so a value carries
// the mode for it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_HALFFLOAT_H
#define KCLC_ARITH_HALFFLOAT_H

#include "llvm/ADT/bit.h"
#include <cstdint>

/// Rounding as instruction words number it. Other numbers occur in programs;
/// each operation says what it does with them.
enum KGPURounding : uint32_t {
  RoundTowardZero = 0,
  RoundNearestEven = 1,
  RoundTowardPositive = 2,
  RoundTowardNegative = 3,
  RoundAwayFromZero = 4, // only when narrowing a float to half
};

class kfloat16 {
public:
  kfloat16() = default;
  explicit kfloat16(uint32_t Rounding) : Rounding(Rounding) {}
  static kfloat16 fromBits(uint16_t Bits) {
    kfloat16 Value;
    Value.bits = Bits;
    return Value;
  }

  /// Narrows \p X with this value's rounding. Magnitudes below the smallest
  /// half denormal become zero in every mode. Without \p KeepDenormals so do
  /// all denormal results.
  kfloat16 &convFromFloat(float X, bool KeepDenormals);
  /// Exact.
  float convToFloat() const;

  bool isDenormal() const { return !(bits & 0x7C00) && (bits & 0x3FF); }

  uint16_t bits = 0;

private:
  uint32_t Rounding = RoundTowardZero;
};

/// Fields of a binary32 value.
struct FPUtility {
  /// With the implicit one, which zeros and denormals get too.
  static uint32_t getMantissa(float X) {
    return (llvm::bit_cast<uint32_t>(X) & 0x7FFFFF) | 0x800000;
  }
  static int getExponent(float X) {
    return int(llvm::bit_cast<uint32_t>(X) >> 23 & 0xFF) - 127;
  }
  static float buildFp(uint32_t Sign, int Exponent, int Mantissa) {
    return buildFpRaw(Sign, Exponent + 127, Mantissa);
  }
  static float buildFpRaw(uint32_t Sign, int ExponentField, int Mantissa) {
    return llvm::bit_cast<float>(Sign << 31 |
                                 (uint32_t(ExponentField) & 0xFF) << 23 |
                                 (uint32_t(Mantissa) & 0x7FFFFF));
  }
  static uint32_t isNegative(float X) {
    return llvm::bit_cast<uint32_t>(X) >> 31;
  }
  static float setSign(float X, uint32_t Sign) {
    return llvm::bit_cast<float>((llvm::bit_cast<uint32_t>(X) & 0x7FFFFFFF) |
                                 Sign << 31);
  }
};

#endif // KCLC_ARITH_HALFFLOAT_H
