//===- Arithmetic.h - What one lane computes ------------------------------===//
//
// All arithmetic that the GPU does in its own way passes through here: half
// precision, conversions, rounding and the special functions. Values travel as
// the bits of a register; halves lie in the low 16.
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
/// Half denormals are kept.
uint32_t floatToHalf(float X, Rounding R);

/// To 0..1; a NaN becomes 0.
float saturate(float X);

/// \p Saturate clamps integers to the new type's range. Floats always convert
/// to integers that way.
uint32_t convert(uint32_t Bits, DataType From, DataType To, bool Saturate,
                 Rounding R);

/// floor.f and the other roundings to an integer value.
float roundToInteger(Op Code, float X);
/// The elementary functions, in the precision of the operand.
uint32_t elementary(Op Code, uint32_t Bits, bool Full);

} // namespace model

#endif // KCLC_MODEL_ARITHMETIC_H
