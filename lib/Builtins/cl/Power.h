//===- Power.h - Logarithm and exponential with more digits ---------------===//
//
// An error of log2(x) grows with the exponent of a power, up to 128 times.
//
//===----------------------------------------------------------------------===//

#include "Logarithm.h"

/// log2(x) of a positive number as a sum of two.
static float2 preciseLog2(float x) {
  // x = 2^n * (1 + f) with f from -0.3 to 0.42.
  const uint n = (as_uint(x) - as_uint(0x1.6a09e6p-1f)) & 0xff800000;
  const float f = as_float(as_uint(x) - n) - 1;

  const float2 square = multiplyExactly(f, f);
  const float2 natural = addExactly(f, -0.5f * square.x);
  const float rest =
      natural.y + (f * square.x * logSeries(f) - 0.5f * square.y);

  const float2 scaled = multiplyExactly(natural.x, Log2E);
  const float2 sum = addExactly((float)((int)n >> 23), scaled.x);
  return addExactly(sum.x, sum.y + scaled.y + natural.x * 0x1.4ae0c0p-26f +
                               rest * Log2E);
}

static float2 multiply(float2 x, float y) {
  const float2 product = multiplyExactly(x.x, y);
  return addExactly(product.x, product.y + x.y * y);
}

/// 2^(x + shift)
static float preciseExp2(float2 x, float shift) {
  const float whole = clamp(floor(x.x) + shift, -127.0f, 127.0f);
  const float result =
      native_exp2((x.x - (whole - shift)) + x.y) * native_exp2(whole);
  return x.x + shift >= 129 ? INFINITY : x.x + shift < -150 ? 0 : result;
}
