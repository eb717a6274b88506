//===- Remainder.cl - Exact operations ------------------------------------===//

#include "Library.h"

//===----------------------------------------------------------------------===//
// Remainders
//===----------------------------------------------------------------------===//

struct Division {
  uint divisor, rest; ///< In units of the divisor's last digit.
  uint quotient;      ///< Its lower bits.
};

static uint getExponent(float x) { return as_uint(x) >> 23; }
static uint getMantissa(float x) {
  return (as_uint(x) & 0x7fffff) | 0x800000;
}

/// For finite x >= y > 0. Each iteration finds up to twenty bits of the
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

/// \p digits in units of the last digit of \p y.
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

/// The remainder of the nearest quotient, and the quotient's lower bits.
LIBRARY float2 __remquo(float x, float y) {
  const float a = fabs(x), b = fabs(y);
  if (!hasRemainder(x, y))
    return (float2)(NAN, 0);
  if (a + a <= b) // The sum with 0 makes a zero of a denormal number.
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
// Multiply and add, rounded once
//===----------------------------------------------------------------------===//

static float2 addAnyExactly(float x, float y) {
  const float sum = x + y, other = sum - x;
  return (float2)(sum, (x - (sum - other)) + (y - other));
}

/// The sum whose last digit is odd unless it is exact: rounding that to fewer
/// digits gives the same as rounding the exact sum.
static float addToOdd(float x, float y) {
  const float2 sum = addAnyExactly(x, y);
  const uint bits = as_uint(sum.x);
  const uint isTooLarge = (as_uint(sum.y) ^ bits) >> 31;
  return fabs(sum.y) > 0 ? as_float((bits - isTooLarge) | 1) : sum.x;
}

/// Rounds \p product + \p z once, if no part is too small or too large for it.
static float addOnce(float2 product, float z) {
  const float2 low = addAnyExactly(z, product.y),
               high = addAnyExactly(product.x, low.x);
  return high.x + addToOdd(low.y, high.y);
}

/// Whether all digits of the product that can decide how the sum is rounded are
/// there without scaling.
static bool hasOrdinarySum(float x, float y, float z) {
  return fmax(fabs(x), fabs(y)) <= 0x1p48f && fabs(z) >= 0x1p-30f &&
         fabs(z) <= 0x1p60f;
}

LIBRARY float __cl_fma(float x, float y, float z) {
  if (z == 0 || hasOrdinarySum(x, y, z))
    return z == 0 ? x * y + z : addOnce(multiplyExactly(x, y), z);

  // The product as (1 to 2) * (1 to 2) * 2^exponent. A factor keeps its lower
  // half from vanishing, and its upper half from overflowing before the sum.
  const int exponent = (int)(as_uint(x) >> 23 & 255) +
                       (int)(as_uint(y) >> 23 & 255) - 254;
  const int shift = exponent < -60 ? 80 : exponent > 100 ? -80 : 0;
  const uint power = max(exponent + shift, -80) + 127;
  float addend = z * native_exp2((float)shift);
  // What is too small for a digit still decides about halves.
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
// Division
//===----------------------------------------------------------------------===//

/// Within two units of the last place.
static float estimate(ulong x) {
  return (float)(uint)(x >> 32) * 0x1p32f + (float)(uint)x;
}

static ulong divideLong(ulong x, ulong y, ulong *rest) {
  // Most numbers are small, whatever their type.
  if ((x | y) >> 32 == 0) {
    *rest = (uint)x % (uint)y;
    return (uint)x / (uint)y;
  }
  ulong quotient = 0;
  const float inverse = native_recip(estimate(y)) * 0x1.ffffe0p-1f;
  // Never too large an estimate, so what is left stays positive. A divisor of
  // zero must not keep the loop running.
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
  return divideLong(x, y, &rest);
}
LIBRARY ulong __irem(ulong x, ulong y) {
  ulong rest;
  divideLong(x, y, &rest);
  return rest;
}
LIBRARY long __idiv(long x, long y) {
  ulong rest;
  const long size = divideLong(abs(x), abs(y), &rest);
  return (x ^ y) < 0 ? -size : size;
}
LIBRARY long __irem(long x, long y) {
  ulong rest;
  divideLong(abs(x), abs(y), &rest);
  return x < 0 ? -(long)rest : (long)rest;
}
