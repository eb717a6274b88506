//===- Geometry.cl - Length, distance and normalisation of vectors --------===//

#include "Library.h"

static LIBRARY float getLargest(float2 x) {
  return max(fabs(x.x), fabs(x.y));
}
static LIBRARY float getLargest(float3 x) {
  return max(getLargest(x.xy), fabs(x.z));
}
static LIBRARY float getLargest(float4 x) {
  return max(getLargest(x.xy), getLargest(x.zw));
}

#define GEOMETRY(VECTOR)                                                       \
  LIBRARY float length(VECTOR x) {                                             \
    const float largest = getLargest(x);                                       \
    x *= getFactor(largest);                                                   \
    const float result = native_sqrt(dot(x, x)) * 0.5f * getPower(largest);    \
    return isinf(largest) ? largest : result;                                  \
  }                                                                            \
  LIBRARY float distance(VECTOR x, VECTOR y) { return length(x - y); }         \
  LIBRARY VECTOR normalize(VECTOR x) {                                         \
    float largest = getLargest(x);                                             \
    if (isinf(largest)) {                                                      \
      x = select(0 * x, copysign((VECTOR)1, x), isinf(x));                     \
      largest = 1;                                                             \
    }                                                                          \
    x *= getFactor(largest);                                                   \
    /* FLT_MIN only changes the result for the zero vector. */                 \
    return x * native_rsqrt(dot(x, x) + FLT_MIN);                              \
  }

GEOMETRY(float2)
GEOMETRY(float3)
GEOMETRY(float4)

LIBRARY float length(float x) { return fabs(x); }
LIBRARY float distance(float x, float y) { return fabs(x - y); }
LIBRARY float normalize(float x) { return isnan(x) ? x : sign(x); }
