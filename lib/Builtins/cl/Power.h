//===- Power.h - log2 and exp2 with extended precision --------------------===//
//
// A power multiplies the error of log2(x) by its exponent.
//
//===----------------------------------------------------------------------===//

#include "Logarithm.h"

/// Returns p in log2(1 + f) = Log2E * (f - f^2/2) + f^3 p, for f from -0.315 to
/// 0.37.
static float log2Series(float f) {
  float p = 0x1.0e220ep-3f;
  p = p * f - 0x1.73e94ep-3f;
  p = p * f + 0x1.51d1cep-3f;
  p = p * f - 0x1.69b3a2p-3f;
  p = p * f + 0x1.a508bep-3f;
  p = p * f - 0x1.ecbfb8p-3f;
  p = p * f + 0x1.277b8cp-2f;
  p = p * f - 0x1.7153ecp-2f;
  return p * f + 0x1.ec7092p-2f;
}

/// Returns log2(x) for x > 0, as the sum of two floats.
static float2 preciseLog2(float x) {
  // x = 2^n * (1 + f). Only f^3 p is rounded, and it is below 1/50.
  const uint n = (as_uint(x) - as_uint(0.685f)) & 0xff800000;
  const float f = as_float(as_uint(x) - n) - 1;

  const float2 square = multiplyExactly(f, f);
  const float2 start = addExactly(f, -0.5f * square.x);
  const float2 scaled = multiplyExactly(start.x, Log2E);
  const float2 sum = addExactly((float)((int)n >> 23), scaled.x);
  const float2 result = addExactly(sum.x, f * square.x * log2Series(f));
  const float rest = scaled.y + start.x * 0x1.4ae0c0p-26f +
                     (start.y - 0.5f * square.y) * Log2E;
  return (float2)(result.x, result.y + (sum.y + rest));
}

static float2 multiply(float2 x, float y) {
  const float2 product = multiplyExactly(x.x, y);
  return addExactly(product.x, product.y + x.y * y);
}

/// Returns 2^(x + shift).
static float preciseExp2(float2 x, float shift) {
  const float whole = clamp(floor(x.x) + shift, -127.0f, 127.0f);
  const float result =
      native_exp2((x.x - (whole - shift)) + x.y) * native_exp2(whole);
  return x.x + shift >= 129 ? INFINITY : x.x + shift < -150 ? 0 : result;
}
