//===- PavixALU.h - Emulate the ALU, bit for bit ----------------*- C++ -*-===//
//
// Constant folding has to return the same results as the GPU. Each function
// emulates one instruction. The arguments of most are the operands, the
// saturate modifier and, for conversions, the rounding mode, a KGPURounding.
//
// Saturation clamps floats to 0 to 1, and converts NaN to +0. Most
// half-precision operations are computed in float; their results are rounded
// toward zero, and denormals flushed.
//
// The functions require the default floating-point environment.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_PAVIXALU_H
#define KCLC_ARITH_PAVIXALU_H

#include "Arith/HalfFloat.h"

namespace PavixALU {

float kfabs(float X);
/// Returns 1 or -1, a zero unchanged, and +0 for NaN.
float sign_f32(float X);
kfloat16 sign_f16(kfloat16 X);

#define KCLC_UNARY(NAME)                                                       \
  float NAME##_f32(float X, bool Saturate);                                    \
  kfloat16 NAME##_f16(kfloat16 X, bool Saturate);
KCLC_UNARY(clamp) // Only saturates.
KCLC_UNARY(trunc)
KCLC_UNARY(floor)
KCLC_UNARY(ceil)
KCLC_UNARY(rndaz) // To the nearest integer, ties away from zero.
KCLC_UNARY(rndne) // To the nearest integer, ties to even.

// Computed by the special-function unit.
KCLC_UNARY(rcp)
KCLC_UNARY(rsq)
KCLC_UNARY(ksqrt)
KCLC_UNARY(ksin) // In radians.
KCLC_UNARY(kcos)
KCLC_UNARY(klog2)
KCLC_UNARY(kexp2)
#undef KCLC_UNARY

// Float to integer always saturates, and returns 0 for NaN. Invalid rounding
// modes return 0xCDCDCDCD.
int32_t f32_2_s32(float X, bool Saturate, uint8_t Rounding);
uint32_t f32_2_u32(float X, bool Saturate, uint8_t Rounding);
int16_t f16_2_s16(kfloat16 X, bool Saturate, uint8_t Rounding);
uint16_t f16_2_u16(kfloat16 X, bool Saturate, uint8_t Rounding);

float f16_2_f32(kfloat16 X, bool Saturate, uint8_t Rounding);
kfloat16 f32_2_f16(float X, bool Saturate, uint8_t Rounding);

// Integer to float: invalid rounding modes truncate, and return zero if a half
// overflows.
float u16_2_f32(uint16_t X, bool Saturate, uint8_t Rounding);
float s16_2_f32(int16_t X, bool Saturate, uint8_t Rounding);
float u32_2_f32(uint32_t X, bool Saturate, uint8_t Rounding);
float s32_2_f32(int32_t X, bool Saturate, uint8_t Rounding);
kfloat16 u16_2_f16(uint16_t X, bool Saturate, uint8_t Rounding);
kfloat16 s16_2_f16(int16_t X, bool Saturate, uint8_t Rounding);
kfloat16 u32_2_f16(uint32_t X, bool Saturate, uint8_t Rounding);
kfloat16 s32_2_f16(int32_t X, bool Saturate, uint8_t Rounding);

// Integer to integer: clamps to the range of the result if Saturate is set,
// else truncates.
int32_t u32_2_s32(uint32_t X, bool Saturate, uint8_t Rounding);
uint16_t u32_2_u16(uint32_t X, bool Saturate, uint8_t Rounding);
int16_t u32_2_s16(uint32_t X, bool Saturate, uint8_t Rounding);
uint32_t s32_2_u32(int32_t X, bool Saturate, uint8_t Rounding);
uint16_t s32_2_u16(int32_t X, bool Saturate, uint8_t Rounding);
int16_t s32_2_s16(int32_t X, bool Saturate, uint8_t Rounding);
uint16_t s16_2_u16(int16_t X, bool Saturate, uint8_t Rounding);
uint32_t s16_2_u32(int16_t X, bool Saturate, uint8_t Rounding);
int32_t s16_2_s32(int16_t X, bool Saturate, uint8_t Rounding);
int16_t u16_2_s16(uint16_t X, bool Saturate, uint8_t Rounding);
int32_t u16_2_s32(uint16_t X, bool Saturate, uint8_t Rounding);
uint32_t u16_2_u32(uint16_t X, bool Saturate, uint8_t Rounding);

/// Operations as the first generation defined them. Later ones have the same.
namespace Mk3 {
/// Like PavixALU::f32_2_f16, but preserves denormal results.
kfloat16 f32_2_f16(float X, bool Saturate, uint8_t Rounding);
kfloat16 f2hpd(float X, uint8_t Rounding);

enum Condition { Less, LessEqual, Greater, GreaterEqual, Equal, NotEqual };
/// With a NaN operand only NotEqual is true. An invalid condition never is.
bool cmps_f32(float A, float B, bool Negate, int Condition,
              bool FlushDenormals);
} // namespace Mk3

} // namespace PavixALU

#endif // KCLC_ARITH_PAVIXALU_H
