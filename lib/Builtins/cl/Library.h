//===- Library.h - What the functions of the library share ----------------===//
//
// The GPU has fast approximations of 1/x, sqrt, 2^x, log2 and the sine; they
// are the native_ functions. It has no fused multiply-add, and denormals are
// zeros. A function here reaches the accuracy of OpenCL's full profile with as
// few instructions as that takes; polynomials are minimax fits.
//
// A static function becomes part of every function that calls it.
//
//===----------------------------------------------------------------------===//

#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#pragma OPENCL EXTENSION cl_kstr_internal_builtins : enable

#define LIBRARY __attribute__((overloadable))

static const float Ln2 = 0x1.62e430p-1f, Log2E = 0x1.715476p+0f;

static float withSign(float magnitude, float sign) {
  return copysign(magnitude, sign);
}

/// 2^n for 2^n <= x < 2^(n+1).
static float getPower(float x) { return as_float(as_uint(x) & 0x7f800000); }

/// A power of two that takes \p x to 2 or more, but below 4. Zeros stay.
static float getFactor(float x) {
  return as_float(0x7f800000 - max(as_uint(x) & 0x7f800000, 0x00800000u));
}

//===----------------------------------------------------------------------===//
// Numbers as the sum of two, the second far smaller
//===----------------------------------------------------------------------===//

/// The upper half of the digits; products of two such numbers are exact.
static float upperHalf(float x) { return as_float(as_uint(x) & 0xfffff000); }

/// \p larger + \p smaller without an error.
static float2 addExactly(float larger, float smaller) {
  const float sum = larger + smaller;
  return (float2)(sum, smaller - (sum - larger));
}

static float2 multiplyExactly(float x, float y) {
  const float xh = upperHalf(x), xl = x - xh, yh = upperHalf(y), yl = y - yh;
  const float product = x * y;
  return (float2)(product, ((xh * yh - product) + xh * yl + xl * yh) + xl * yl);
}
