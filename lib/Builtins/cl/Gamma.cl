//===- Gamma.cl - Error and gamma functions -------------------------------===//

#include "Power.h"

//===----------------------------------------------------------------------===//
// Error functions
//===----------------------------------------------------------------------===//

/// For x from -1 to 1.
static float smallErf(float x) {
  const float s = x * x;
  float p = -0x1.f9363cp-16f;
  p = p * s - 0x1.ee1124p-12f;
  p = p * s + 0x1.3b6448p-8f;
  p = p * s - 0x1.b4bbd6p-6f;
  p = p * s + 0x1.cdfb84p-4f;
  p = p * s - 0x1.812628p-2f;
  p = p * s + 0x1.20dd74p+0f;
  return x * p;
}

/// For x >= 0.9: e^(-x^2) times a function that varies slowly.
static float largeErfc(float x) {
  const float u = (x - 2) * native_recip(x + 2);
  float p = -0x1.886d36p-10f;
  p = p * u + 0x1.153d4ep-10f;
  p = p * u + 0x1.203690p-7f;
  p = p * u - 0x1.06552ep-7f;
  p = p * u - 0x1.bc49a0p-5f;
  p = p * u + 0x1.4ff994p-3f;
  p = p * u - 0x1.54074ep-3f;
  p = p * u - 0x1.7bf5eap-4f;
  p = p * u + 0x1.46e80ep+0f;
  p *= native_recip(1 + 2 * x);
  const float2 square = multiplyExactly(x, x);
  const float result = exp(-square.x) * (p - p * square.y);
  return x > 11 ? 0 : result;
}

LIBRARY float erf(float x) {
  return fabs(x) < 1 ? smallErf(x) : withSign(1 - largeErfc(fabs(x)), x);
}

LIBRARY float erfc(float x) {
  const float large = largeErfc(fabs(x));
  return fabs(x) < 1 ? 1 - smallErf(x) : x < 0 ? 2 - large : large;
}

//===----------------------------------------------------------------------===//
// Gamma functions
//===----------------------------------------------------------------------===//

/// Returns gamma(1 + x) for x from 0 to 1.
static float gammaOfOnePlus(float x) {
  float p = 0x1.24502cp-5f;
  p = p * x - 0x1.89f1c6p-3f;
  p = p * x + 0x1.eb010ep-2f;
  p = p * x - 0x1.81d990p-1f;
  p = p * x + 0x1.d5230cp-1f;
  p = p * x - 0x1.caf512p-1f;
  p = p * x + 0x1.f9e710p-1f;
  p = p * x - 0x1.278486p-1f;
  return p * x + 0x1.fffffap-1f;
}

/// Returns gamma(x) for x > 0, divided by 2^64 if x >= 4.
static float positiveGamma(float x) {
  if (x < 4) {
    const float whole = floor(x), rest = x - whole;
    const float p = gammaOfOnePlus(rest);
    return whole == 0   ? p * native_recip(x)
           : whole == 1 ? p
           : whole == 2 ? p * (x - 1)
                        : p * (x - 1) * (x - 2);
  }
  // Stirling: sqrt(2 pi) x^(x - 1/2) e^-x times a series in 1/x.
  const float v = native_recip(x);
  float p = -0x1.585100p-9f;
  p = p * v + 0x1.c3ea0ap-9f;
  p = p * v + 0x1.5557d6p-4f;
  p = p * v + 0x1.fffffep-1f;
  const float2 power = multiply(preciseLog2(x), x - 0.5f);
  const float2 decay = multiplyExactly(x, Log2E);
  const float2 exponent = addExactly(power.x, -decay.x);
  const float rest =
      exponent.y + power.y - decay.y - x * 0x1.4ae0c0p-26f;
  return p * 0x1.40d932p+1f * preciseExp2((float2)(exponent.x, rest), -64);
}

LIBRARY float tgamma(float x) {
  const float a = fabs(x), size = a > 43 ? INFINITY : positiveGamma(a);
  const float factor = a < 4 ? 1 : 0x1p64f;
  // gamma(-a) = -pi / (a sin(pi a) gamma(a))
  const float reflected = -M_PI_F * native_recip(sinpi(a)) *
                         native_recip(a * size) * native_recip(factor);
  return x > 0 ? size * factor : x == 0 ? native_recip(x) : floor(x) == x ? NAN : reflected;
}

static float positiveLogGamma(float x) {
  if (x < 4) {
    // A polynomial with the zeros at 1 and 2, and the recurrence.
    const float whole = floor(x), g = x - whole - 0.5f;
    float p = 0x1.4a1a8ap-9f;
    p = p * g - 0x1.013a40p-8f;
    p = p * g + 0x1.5a7c58p-8f;
    p = p * g - 0x1.30b952p-7f;
    p = p * g + 0x1.138064p-6f;
    p = p * g - 0x1.0089b8p-5f;
    p = p * g + 0x1.01ae7ap-4f;
    p = p * g - 0x1.2aecfep-3f;
    p = p * g + 0x1.eeb95cp-2f;
    const float f = x - whole;
    p *= f * (f - 1);
    return whole == 0   ? p - log(x)
           : whole == 1 ? p
           : whole == 2 ? p + log(x - 1)
                        : p + log((x - 1) * (x - 2));
  }
  const float v = native_recip(x), s = v * v;
  float p = 0x1.81b528p-11f;
  p = p * s - 0x1.6bdd64p-9f;
  p = p * s + 0x1.555552p-4f;
  return (x - 0.5f) * (log(x) - 1) + (0x1.acfe3ap-2f + p * v);
}

static float logGamma(float x) {
  const float a = fabs(x), size = positiveLogGamma(a);
  // The logarithm of the reflection formula.
  const float reflected = log(M_PI_F * native_recip(a * fabs(sinpi(a)))) - size;
  const bool isPole = x <= 0 && floor(x) == x;
  // Next to zero both are -log(a), and the product underflows.
  return isinf(a) || isPole ? INFINITY : x > -0x1p-30f ? size : reflected;
}

LIBRARY float lgamma(float x) { return logGamma(x); }

/// Returns lgamma(x), and the sign of gamma(x).
LIBRARY float2 __lgamma_r(float x) {
  const int sign = floor(x) == x && x <= 0             ? 0
                   : x < 0 && ((int)floor(x) & 1) != 0 ? -1
                                                       : 1;
  return (float2)(logGamma(x), as_float(sign));
}
