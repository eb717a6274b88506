//===- Power.cl - Powers and roots ----------------------------------------===//

#include "Power.h"

/// Returns x^y for x >= 0. The native logarithm is accurate enough to detect
/// overflow and underflow, and the results for zeros, infinities and NaNs.
static float positivePower(float x, float y) {
  const float rough = y * native_log2(x);
  const float2 exponent = multiply(preciseLog2(x), y);
  return fabs(rough) < 200 ? preciseExp2(exponent, 0)
         : rough > 0       ? INFINITY
         : rough < 0       ? 0
                           : NAN;
}

LIBRARY float powr(float x, float y) {
  return x < 0 ? NAN : positivePower(fabs(x), y);
}

static bool isWhole(float y) { return trunc(y) == y; }
static bool isOdd(float y) { return isWhole(y) && !isWhole(0.5f * y); }

LIBRARY float __cl_pow(float x, float y) {
  const float size = positivePower(fabs(x), y);
  const float result = isOdd(y) ? withSign(size, x) : size;
  return x == 1 || y == 0 || (x == -1 && isinf(y)) ? 1
         : x < 0 && !isWhole(y) && !isinf(x)       ? NAN
                                                   : result;
}

LIBRARY float pown(float x, int n) {
  // The float y may be rounded. The difference only matters for x near 1.
  const float y = (float)n, rest = (float)(n - (int)y);
  const float a = fabs(x), rough = y * native_log2(a);
  const float2 logarithm = preciseLog2(a);
  float2 exponent = multiply(logarithm, y);
  exponent.y += logarithm.x * rest;
  const float size = fabs(rough) < 200 ? preciseExp2(exponent, 0)
                     : rough > 0       ? INFINITY
                     : rough < 0       ? 0
                                       : NAN;
  return n == 0 ? 1 : n & 1 ? withSign(size, x) : size;
}

LIBRARY float rootn(float x, int n) {
  const float y = (float)n, inverse = native_recip(y);
  const float a = fabs(x), rough = native_log2(a) * inverse;
  const float2 logarithm = preciseLog2(a);
  const float quotient = logarithm.x * inverse;
  const float2 back = multiplyExactly(quotient, y);
  const float rest = ((logarithm.x - back.x) - back.y + logarithm.y) * inverse;
  const float size = fabs(rough) < 200
                         ? preciseExp2((float2)(quotient, rest), 0)
                     : rough > 0 ? INFINITY
                     : rough < 0 ? 0
                                 : NAN;
  return n == 0 || (x < 0 && !(n & 1)) ? NAN
         : n & 1                       ? withSign(size, x)
                                       : size;
}

LIBRARY float cbrt(float x) {
  const float a = fabs(x), rough = native_exp2(native_log2(a) * (1.0f / 3));
  const float better =
      rough + (a * native_recip(rough * rough) - rough) * (1.0f / 3);
  return withSign(a == 0 || isinf(a) ? rough : better, x);
}

LIBRARY float hypot(float x, float y) {
  const float larger = max(fabs(x), fabs(y)), factor = getFactor(larger);
  x *= factor;
  y *= factor;
  const float result =
      native_sqrt(x * x + y * y) * 0.5f * getPower(larger);
  return isinf(larger) ? larger : result;
}
