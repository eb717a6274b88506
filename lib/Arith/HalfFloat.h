//===- HalfFloat.h - Half-precision values of the GPU -----------*- C++ -*-===//
//
// Most arithmetic on halves converts the operands to float, which is exact, and
// the result back to half. Only the second conversion rounds, so each value
// contains its rounding mode.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_HALFFLOAT_H
#define KCLC_ARITH_HALFFLOAT_H

#include "llvm/ADT/bit.h"
#include <cstdint>

/// The encoding of rounding modes in instructions. Programs may contain other
/// values, which each operation handles differently.
enum KGPURounding : uint32_t {
  RoundTowardZero = 0,
  RoundNearestEven = 1,
  RoundTowardPositive = 2,
  RoundTowardNegative = 3,
  RoundAwayFromZero = 4, // Only for conversions from float to half.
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

  /// Converts \p X to half, with the rounding mode of this object. Values below
  /// the smallest denormal become zero in all modes. Without \p KeepDenormals,
  /// all denormal results do.
  kfloat16 &convFromFloat(float X, bool KeepDenormals);
  /// Converts to float, which is exact.
  float convToFloat() const;

  bool isDenormal() const { return !(bits & 0x7C00) && (bits & 0x3FF); }

  uint16_t bits = 0;

private:
  uint32_t Rounding = RoundTowardZero;
};

/// Access to the fields of an IEEE single.
struct FPUtility {
  /// The significand with its implicit bit, even for zeros and denormals.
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
