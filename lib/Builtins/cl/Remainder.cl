//===- Remainder.cl - Remainders, fused multiply-add, 64-bit division -----===//

#include "Library.h"

//===----------------------------------------------------------------------===//
// Remainders
//===----------------------------------------------------------------------===//

struct Division {
  uint divisor, rest; ///< In units of the divisor's last place.
  uint quotient;      ///< Its lower bits.
};

static uint getExponent(float x) { return as_uint(x) >> 23; }
static uint getMantissa(float x) {
  return (as_uint(x) & 0x7fffff) | 0x800000;
}

/// For finite x >= y > 0. Each iteration computes up to 20 bits of the
/// quotient.
static struct Division divide(float x, float y) {
  const uint divisor = getMantissa(y);
  const float inverse = native_recip((float)divisor);
  uint rest = getMantissa(x), quotient = 0;
  int bits = getExponent(x) - getExponent(y);
  for (int step = 0;; step = min(bits, 20)) {
    uint part = (uint)((float)rest * native_exp2((float)step) * inverse);
    rest = (rest << step) - part * divisor;
    // The estimate may be off by one.
    if ((int)rest < 0) {
      rest += divisor;
      --part;
    } else if (rest >= divisor) {
      rest -= divisor;
      ++part;
    }
    quotient = (quotient << step) + part;
    bits -= step;
    if (bits == 0)
      return (struct Division){divisor, rest, quotient};
  }
}

/// Converts \p digits, in units of the last place of \p y, to a float.
static float scale(uint digits, float y) {
  return (float)digits * 0x1p-23f * getPower(y);
}

static bool hasRemainder(float x, float y) {
  return isfinite(x) && !isnan(y) && y != 0;
}

LIBRARY float fmod(float x, float y) {
  const float a = fabs(x), b = fabs(y);
  if (!hasRemainder(x, y))
    return NAN;
  return a < b ? x : withSign(scale(divide(a, b).rest, b), x);
}

/// Returns the remainder for the quotient rounded to nearest, and the lower
/// bits of that quotient.
LIBRARY float2 __remquo(float x, float y) {
  const float a = fabs(x), b = fabs(y);
  if (!hasRemainder(x, y))
    return (float2)(NAN, 0);
  if (a + a <= b) // Adding 0 flushes denormals.
    return (float2)(withSign(x + 0, x), 0);

  float rest = a - b;
  int quotient = 1;
  if (a >= b) {
    const struct Division d = divide(a, b);
    const bool up = 2 * d.rest + (d.quotient & 1) > d.divisor;
    rest = up ? -scale(d.divisor - d.rest, b) : scale(d.rest, b);
    quotient = (d.quotient + up) & 0x7f;
  }
  return (float2)(signbit(x) ? -rest : rest,
                  as_float(signbit(x) != signbit(y) ? -quotient : quotient));
}

LIBRARY float remainder(float x, float y) { return __remquo(x, y).x; }

//===----------------------------------------------------------------------===//
// Fused multiply-add
//===----------------------------------------------------------------------===//

static float2 addAnyExactly(float x, float y) {
  const float sum = x + y, other = sum - x;
  return (float2)(sum, (x - (sum - other)) + (y - other));
}

/// Adds with rounding to odd: sets the last bit if the sum is inexact. Rounding
/// the result to fewer bits then equals rounding the exact sum.
static float addToOdd(float x, float y) {
  const float2 sum = addAnyExactly(x, y);
  const uint bits = as_uint(sum.x);
  const uint isTooLarge = (as_uint(sum.y) ^ bits) >> 31;
  return fabs(sum.y) > 0 ? as_float((bits - isTooLarge) | 1) : sum.x;
}

/// Returns \p product + \p z, rounded once, unless a part of them overflows or
/// underflows.
static float addOnce(float2 product, float z) {
  const float2 low = addAnyExactly(z, product.y),
               high = addAnyExactly(product.x, low.x);
  return high.x + addToOdd(low.y, high.y);
}

/// Whether no scaling is needed, since all bits of the product that affect the
/// rounding of the sum are representable.
static bool hasOrdinarySum(float x, float y, float z) {
  return fmax(fabs(x), fabs(y)) <= 0x1p48f && fabs(z) >= 0x1p-30f &&
         fabs(z) <= 0x1p60f;
}

LIBRARY float __cl_fma(float x, float y, float z) {
  if (z == 0 || hasOrdinarySum(x, y, z))
    return z == 0 ? x * y + z : addOnce(multiplyExactly(x, y), z);

  // The product is (1 to 2) * (1 to 2) * 2^exponent. Scaling keeps its lower
  // half from underflowing, and its upper half from overflowing before the
  // addition.
  const int exponent = (int)(as_uint(x) >> 23 & 255) +
                       (int)(as_uint(y) >> 23 & 255) - 254;
  const int shift = exponent < -60 ? 80 : exponent > 100 ? -80 : 0;
  const uint power = max(exponent + shift, -80) + 127;
  float addend = z * native_exp2((float)shift);
  // Even the smallest addend decides how ties are rounded.
  if (exponent > 100 && fabs(addend) < 0x1p-60f)
    addend = withSign(0x1p-60f, z);
  const float2 product =
      multiplyExactly(as_float((as_uint(x) & 0x807fffff) | 0x3f800000),
                      as_float((as_uint(y) & 0x807fffff) | power << 23));
  const float sum = addOnce(product, addend);
  const bool hasProduct = isfinite(x) && isfinite(y);
  return hasProduct && isinf(z) ? z
         : !hasProduct || exponent > 130 || isinf(addend) || x == 0 || y == 0
             ? x * y + z
             : sum * native_exp2(-(float)shift);
}

LIBRARY half __cl_fma(half x, half y, half z) {
  return (half)addToOdd((float)x * (float)y, (float)z);
}

//===----------------------------------------------------------------------===//
// 64-bit division
//===----------------------------------------------------------------------===//

/// Converts \p x to a float, with an error of up to 2 ULP.
static float estimate(ulong x) {
  return (float)(uint)(x >> 32) * 0x1p32f + (float)(uint)x;
}

static ulong divide64(ulong x, ulong y, ulong *rest) {
  // Most 64-bit integers have small values.
  if ((x | y) >> 32 == 0) {
    *rest = (uint)x % (uint)y;
    return (uint)x / (uint)y;
  }
  ulong quotient = 0;
  const float inverse = native_recip(estimate(y)) * 0x1.ffffe0p-1f;
  // The estimate is never too large, so the remainder isn't negative. The loop
  // must also terminate for a divisor of 0.
  const ulong largestRest = y - 1;
  while (x > largestRest) {
    const float size = estimate(x) * inverse;
    const uint high = size * 0x1p-32f;
    const uint low = size - (float)high * 0x1p32f;
    const ulong part = (ulong)high << 32 | max(low, (uint)(high == 0));
    quotient += part;
    x -= part * y;
  }
  *rest = x;
  return quotient;
}

LIBRARY ulong __idiv(ulong x, ulong y) {
  ulong rest;
  return divide64(x, y, &rest);
}
LIBRARY ulong __irem(ulong x, ulong y) {
  ulong rest;
  divide64(x, y, &rest);
  return rest;
}
LIBRARY long __idiv(long x, long y) {
  ulong rest;
  const long size = divide64(abs(x), abs(y), &rest);
  return (x ^ y) < 0 ? -size : size;
}
LIBRARY long __irem(long x, long y) {
  ulong rest;
  divide64(abs(x), abs(y), &rest);
  return x < 0 ? -(long)rest : (long)rest;
}
