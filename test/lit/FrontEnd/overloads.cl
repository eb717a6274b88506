// Overload resolution for built-in functions, and calls that match none or several.
// RUN: front-end %s >%t
// RUN: kclc -cl-std=CL2.0 --print nothing %s
// RUN: not front-end -DWRONG %s | FileCheck %s
// RUN: not kclc -cl-std=CL2.0 -DWRONG --print log %s 2>&1 | FileCheck %s

#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#define GIVES(TYPE, CALL)                                                      \
  _Static_assert(__builtin_types_compatible_p(TYPE, __typeof__(CALL)), #CALL)
#define OF_MACRO(F, X) F(X, X)

typedef struct { int i; } Own;
Own __attribute__((overloadable)) min(Own a, Own b);
// The body of the first overload calls a built-in function, or uses a parameter
// with that name.
Own __attribute__((overloadable)) max(Own a, Own b) {
  return (Own){max(a.i, b.i)};
}
Own __attribute__((overloadable)) sign(Own sign) { return (Own){-sign.i}; }

void types(char c, ushort us, uint u, long l, half h, float f, float4 f4,
           half8 h8, int2 i2, bool b, Own own, global const float *g,
           local float *lf, constant half *ch) {
  float array[8];
  GIVES(char, max(c, c));
  GIVES(uint, max(u, 7u));
  GIVES(long, max(l, l));
  GIVES(float, fmax(f, 1));
  GIVES(half, fmax(0, h));
  GIVES(float4, fmax(f4, 1.0f));
  GIVES(half8, fmax(h8, h));
  GIVES(int2, (max)(i2, i2));
  GIVES(ushort, OF_MACRO(max, us));
  GIVES(Own, min(own, own));
  GIVES(int, min(3, 4));
  GIVES(float, ldexp(f, u));
  GIVES(float4, vload4(0, g));
  GIVES(float2, vload2(u, lf));
  GIVES(float3, vload3(c, array));
  GIVES(half16, vload16(1, ch));
  GIVES(float, vload_half(b, ch));
  GIVES(event_t, async_work_group_copy(lf, g, 16, 0));
}

#define ONES (float3)(1)
#define PART(V, MEMBER) V.MEMBER
#define SCALED(X) ((X) * (short8)2)
typedef struct { struct { int16 large; } inner; } Nested;

// Vector types that are hard to determine from the tokens of the arguments.
void sizes(float4 f4, Nested *nested, short s, global const float *g,
           float lo, float hi) {
  float2 part = clamp(f4.xy, 0.0f, 1.0f);
  float2 half_of_it = clamp(f4.hi, 0.0f, 1.0f);
  float2 named_like_a_variable = clamp(PART(f4, lo), lo, hi);
  float3 ones = fmin(ONES, 2.0f);
  short8 scaled = max(SCALED(s), s);
  int16 member = min(nested->inner.large, 5);
  uint2 first_named = max(1u, (uint2)(1, 2));
  float4 inner = fmax(0.0f, vload4(0, g));
  int digits = clamp(5, 1, 3);
}

#ifdef WRONG
void wrong(int i, float f, half h, global int *p, constant float *c) {
  sin(i);
  // CHECK: [[#@LINE-1]]:3: error: call to builtin 'sin' is ambiguous
  fmax(f, h);
  // CHECK: [[#@LINE-1]]:3: error: call to builtin 'fmax' is ambiguous
  vstore2((float2)(f), 0, c);
  // CHECK: [[#@LINE-1]]:3: error:
  mad(f, f);
  // CHECK: [[#@LINE-1]]:3: error:
  async_work_group_copy(p, p, 1, 1);
  // CHECK: [[#@LINE-1]]:3: error:
}
#endif
