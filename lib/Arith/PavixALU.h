//===- PavixALU.h - The GPU's arithmetic instructions, bit for bit --------===//
//
// What the optimiser computes in advance must be what the GPU would have
// computed. One function stands for one instruction: operands, the saturate
// modifier and, for conversions, the rounding (KGPURounding; each comment says
// what other numbers do).
//
// Saturating a float gives a value from 0 to 1, and +0 for a NaN. Half
// operations run in float; their results round toward zero and lose denormals.
//
// The functions expect the default floating-point environment.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_PAVIXALU_H
#define KCLC_ARITH_PAVIXALU_H

#include "Arith/HalfFloat.h"

namespace PavixALU {

float kfabs(float X);
/// The sign as a number; a zero keeps its own sign, a NaN gives +0.
float sign_f32(float X);
kfloat16 sign_f16(kfloat16 X);

#define KCLC_UNARY(NAME)                                                       \
  float NAME##_f32(float X, bool Saturate);                                    \
  kfloat16 NAME##_f16(kfloat16 X, bool Saturate);
KCLC_UNARY(clamp) // nothing but saturation
KCLC_UNARY(trunc)
KCLC_UNARY(floor)
KCLC_UNARY(ceil)
KCLC_UNARY(rndaz) // to the nearest integer, ties away from zero
KCLC_UNARY(rndne) // to the nearest integer, ties to even

// By the special-function unit.
KCLC_UNARY(rcp)
KCLC_UNARY(rsq)
KCLC_UNARY(ksqrt)
KCLC_UNARY(ksin) // radians
KCLC_UNARY(kcos)
KCLC_UNARY(klog2)
KCLC_UNARY(kexp2)
#undef KCLC_UNARY

// Float to integer always saturates; a NaN gives 0. Another rounding gives the
// word 0xCDCDCDCD.
int32_t f32_2_s32(float X, bool Saturate, uint8_t Rounding);
uint32_t f32_2_u32(float X, bool Saturate, uint8_t Rounding);
int16_t f16_2_s16(kfloat16 X, bool Saturate, uint8_t Rounding);
uint16_t f16_2_u16(kfloat16 X, bool Saturate, uint8_t Rounding);

float f16_2_f32(kfloat16 X, bool Saturate, uint8_t Rounding);
kfloat16 f32_2_f16(float X, bool Saturate, uint8_t Rounding);

// Integer to float: another rounding truncates, and makes an overflowing half
// a zero.
float u16_2_f32(uint16_t X, bool Saturate, uint8_t Rounding);
float s16_2_f32(int16_t X, bool Saturate, uint8_t Rounding);
float u32_2_f32(uint32_t X, bool Saturate, uint8_t Rounding);
float s32_2_f32(int32_t X, bool Saturate, uint8_t Rounding);
kfloat16 u16_2_f16(uint16_t X, bool Saturate, uint8_t Rounding);
kfloat16 s16_2_f16(int16_t X, bool Saturate, uint8_t Rounding);
kfloat16 u32_2_f16(uint32_t X, bool Saturate, uint8_t Rounding);
kfloat16 s32_2_f16(int32_t X, bool Saturate, uint8_t Rounding);

// Integer to integer: clamped to the result's range when saturating, else the
// low bits.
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

/// Operations as their first generation defined them; later ones kept them.
namespace Mk3 {
/// Like PavixALU::f32_2_f16, but half denormals survive.
kfloat16 f32_2_f16(float X, bool Saturate, uint8_t Rounding);
kfloat16 f2hpd(float X, uint8_t Rounding);

enum Condition { Less, LessEqual, Greater, GreaterEqual, Equal, NotEqual };
/// With a NaN only NotEqual holds; an unknown condition never does.
bool cmps_f32(float A, float B, bool Negate, int Condition,
              bool FlushDenormals);
} // namespace Mk3

} // namespace PavixALU

#endif // KCLC_ARITH_PAVIXALU_H
