//===- Logarithm.h - Natural logarithms -----------------------------------===//

#include "Library.h"

/// log(1 + f) for |f| < 0.13.
static float logNearOne(float f) {
  float p = -0x1.06e2c4p-3f;
  p = p * f + 0x1.2c1ba8p-3f;
  p = p * f - 0x1.5542a2p-3f;
  p = p * f + 0x1.9986a8p-3f;
  p = p * f - 0x1.000008p-2f;
  p = p * f + 0x1.55555cp-2f;
  const float s = f * f;
  return f - (0.5f * s - s * f * p);
}

/// Returns p in log(1 + f) = f - f^2/2 + f^3 p, for f from -0.3 to 0.42.
static float logSeries(float f) {
  float p = 0x1.1ed494p-4f;
  p = p * f - 0x1.e7cbe6p-4f;
  p = p * f + 0x1.e754eap-4f;
  p = p * f - 0x1.fa8f72p-4f;
  p = p * f + 0x1.2317a4p-3f;
  p = p * f - 0x1.5566bap-3f;
  p = p * f + 0x1.99a692p-3f;
  p = p * f - 0x1.ffffe2p-3f;
  return p * f + 0x1.555544p-2f;
}

static float logOfOnePlus(float x) {
  // 1 + x = 2^n * (1 + f) with f near 0. A small x keeps all of its digits.
  const float sum = 1 + x;
  const uint n = (as_uint(sum) - as_uint(0x1.6a09e6p-1f)) & 0xff800000;
  const float factor = as_float(as_uint(2.0f) - n);
  const float f = n ? (0.5f * x) * factor + (0.5f * factor - 1) : x;
  const float s = f * f;
  const float result =
      (float)((int)n >> 23) * Ln2 + (f - (0.5f * s - s * f * logSeries(f)));
  const float rough = native_log2(sum); // correct for 0, infinities and NaNs
  return fabs(rough) <= 100 ? result : rough * Ln2;
}
