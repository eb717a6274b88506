//===- EFU.h - The GPU's special-function unit ----------------------------===//
//
// The unit works in fixed point: it reduces the argument, evaluates a quadratic
// from a short table and rounds. A denormal operand counts as a zero of its
// sign; NaN results are 0x7FC00000 and, in half, 0x7E00.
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
    Sin = 4, // radians, like Cos
    Cos = 5,
    Sqrt = 6,
    SinQuarterTurns = 7, // sin(pi/2 * x) for |x| <= 1, else a NaN
    // Two halves in one word. The unit receives only the low one, so the high
    // result is the function of +0.
    RsqHalf = 9,
    Log2Half = 10,
    Exp2Half = 11,
  };

  /// Runs the operation with number \p Op on a bit pattern. False, and
  /// \p Result untouched, for a number without an operation.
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

  /// Leading zeros of bits 24 to 0; 25 when there is no one among them.
  static unsigned detectZeros(uint32_t Value);
};

#endif // KCLC_ARITH_EFU_H
