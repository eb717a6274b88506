//===- Arithmetic.h - Arithmetic with the GPU's rounding and range --------===//
//
// Half precision, conversions, rounding and special functions, by the emulation
// in lib/Arith. A uint32_t contains the bits of a register; halves are in the
// low 16 bits.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_MODEL_ARITHMETIC_H
#define KCLC_MODEL_ARITHMETIC_H

#include "Instruction.h"
#include <cstring>

namespace model {

enum Rounding : uint8_t { TowardZero, NearestEven, Up, Down };

inline float asFloat(uint32_t Bits) {
  float X;
  std::memcpy(&X, &Bits, sizeof X);
  return X;
}
inline uint32_t asBits(float X) {
  uint32_t Bits;
  std::memcpy(&Bits, &X, sizeof Bits);
  return Bits;
}

float halfToFloat(uint32_t Half);
/// Doesn't flush denormal halves.
uint32_t floatToHalf(float X, Rounding R);

/// Clamps \p X to the range from 0 to 1, and NaNs to 0.
float saturate(float X);

/// \p Saturate clamps integers to the range of \p To. Conversions from floats
/// to integers always do that.
uint32_t convert(uint32_t Bits, DataType From, DataType To, bool Saturate,
                 Rounding R);

/// Executes floor.f, ceil.f, trunc.f, rndaz.f or rndne.f.
float roundToInteger(Op Code, float X);
/// Executes an EFU instruction, in the precision of the operand.
uint32_t elementary(Op Code, uint32_t Bits, bool Full);

} // namespace model

#endif // KCLC_MODEL_ARITHMETIC_H
