//===- Library.h - Helpers of the library's functions ---------------------===//
//
// The GPU has fast approximations of 1/x, sqrt, 2^x, log2, sin and cos, the
// native_ functions. It has no fused multiply-add, and flushes denormals.
// Except for the fast variants, the library reaches the accuracy of OpenCL's
// full profile.
//
// Static functions are inlined into their callers.
//
//===----------------------------------------------------------------------===//

#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#pragma OPENCL EXTENSION cl_kstr_internal_builtins : enable

#define LIBRARY __attribute__((overloadable))

static const float Ln2 = 0x1.62e430p-1f, Log2E = 0x1.715476p+0f;

static float withSign(float magnitude, float sign) {
  return copysign(magnitude, sign);
}

/// Returns the largest power of two up to \p x, which is positive.
static float getPower(float x) { return as_float(as_uint(x) & 0x7f800000); }

/// Returns the power of two that scales \p x to at least 2, but below 4. Zeros
/// remain zeros.
static float getFactor(float x) {
  return as_float(0x7f800000 - max(as_uint(x) & 0x7f800000, 0x00800000u));
}

//===----------------------------------------------------------------------===//
// Double-float arithmetic: values as the sum of a large and a small float
//===----------------------------------------------------------------------===//

/// Clears the lower half of the mantissa. Products of two such values are
/// exact.
static float upperHalf(float x) { return as_float(as_uint(x) & 0xfffff000); }

/// Returns the sum and its rounding error (Fast2Sum).
static float2 addExactly(float larger, float smaller) {
  const float sum = larger + smaller;
  return (float2)(sum, smaller - (sum - larger));
}

static float2 multiplyExactly(float x, float y) {
  const float xh = upperHalf(x), xl = x - xh, yh = upperHalf(y), yl = y - yh;
  const float product = x * y;
  return (float2)(product, ((xh * yh - product) + xh * yl + xl * yh) + xl * yl);
}
