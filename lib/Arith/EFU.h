//===- EFU.h - Emulate the special-function unit ----------------*- C++ -*-===//
//
// Reproduces the results of the GPU's unit for elementary functions (EFU), bit
// for bit. It reduces the range of the argument, and evaluates a polynomial in
// fixed point with coefficients from a table. Denormal operands are zeros of
// the same sign. The only NaN result is 0x7FC00000, or 0x7E00 in half
// precision.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_EFU_H
#define KCLC_ARITH_EFU_H

#include <cstdint>

class EFU {
public:
  enum Operation : uint32_t {
    Rcp = 0,
    Rsq = 1,
    Log2 = 2,
    Exp2 = 3,
    Sin = 4, // In radians, like Cos.
    Cos = 5,
    Sqrt = 6,
    SinQuarterTurns = 7, // sin(pi/2 * x) for |x| <= 1, else NaN.
    // Return two halves in a word. The unit only gets the low half of the
    // operand, so the high result is that for +0.
    RsqHalf = 9,
    Log2Half = 10,
    Exp2Half = 11,
  };

  /// Executes operation \p Op on a bit pattern. Returns false and doesn't
  /// change \p Result if there is no such operation.
  static bool ks_efu(uint32_t Op, uint32_t Operand, uint32_t &Result);

  static float rcp(float X);
  static float rsq(float X);
  static float log2(float X);
  static float exp2(float X);
  static float sin(float X);
  static float cos(float X);
  static float sqrt(float X);
  static uint16_t rsqh(uint16_t X);
  static uint16_t log2h(uint16_t X);
  static uint16_t exp2h(uint16_t X);

  /// Counts the leading zeros of bits 24 to 0. Returns 25 if all are zero.
  static unsigned detectZeros(uint32_t Value);
};

#endif // KCLC_ARITH_EFU_H
