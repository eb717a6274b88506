//===- Representation.cl - frexp, ldexp, ilogb, logb and nextafter --------===//

#include "Library.h"

static int getExponent(float x) { return as_int(x) >> 23 & 255; }
static bool isOrdinary(float x) { return x != 0 && isfinite(x); }

LIBRARY float2 __frexp(float x) {
  const float fraction = as_float((as_uint(x) & 0x807fffff) | 0x3f000000);
  return isOrdinary(x) ? (float2)(fraction, as_float(getExponent(x) - 126))
                       : (float2)(x + x, 0); // Denormals are flushed.
}

static float powerOfTwo(int n) { return as_float((n + 127) << 23); }

// Multiplications round, overflow and flush denormals like the hardware. With a
// constant n, usually one of them remains.
LIBRARY float ldexp(float x, int n) {
  const int first = clamp(n, -126, 127), second = clamp(n, -252, 254),
            third = clamp(n, -255, 255);
  return x * powerOfTwo(first) * powerOfTwo(second - first) *
         powerOfTwo(third - second);
}

LIBRARY int ilogb(float x) {
  return x == 0         ? FP_ILOGB0
         : isfinite(x) ? getExponent(x) - 127
                       : FP_ILOGBNAN;
}

LIBRARY float logb(float x) {
  return x == 0         ? -INFINITY
         : isfinite(x) ? (float)(getExponent(x) - 127)
                       : fabs(x);
}

// Floats of the same sign are ordered like the integers with the same bits.
#define NEXT_AFTER(FLOAT, INT, AS_FLOAT, AS_INT, LEAST)                        \
  LIBRARY FLOAT nextafter(FLOAT x, FLOAT y) {                                  \
    const INT away = (x > 0) == (y > x) ? 1 : -1;                              \
    const FLOAT next = AS_FLOAT((INT)(AS_INT(x) + away));                      \
    return isunordered(x, y) ? x + y                                           \
           : x == 0 ? copysign(AS_FLOAT((INT)(y == 0 ? 0 : LEAST)), y)         \
           : x == y ? y                                                        \
           : fabs(next) < AS_FLOAT((INT)(LEAST)) ? copysign((FLOAT)0, x)       \
                                                 : next;                       \
  }

// Denormals of single precision are flushed.
NEXT_AFTER(float, int, as_float, as_int, 0x00800000)
NEXT_AFTER(half, short, as_half, as_short, 1)
