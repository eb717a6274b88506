// Trip counts are known for induction variables that are elements of vectors, as for scalars.
// RUN: kclc --print=ir %s | FileCheck %s

// They determine the trip count whether they increase or decrease.
// CHECK-LABEL: @vector_counter(
// CHECK-NOT: br
// CHECK-COUNT-13: load float
// CHECK-NOT: load float
// CHECK: ret void
kernel void vector_counter(global float4 *out, global const float *in) {
  float4 c = (float4)(0.0f, 1.0f, 2.0f, 3.0f);
  float4 s = 0;
  while (c.x < 8.0f) {
    s += c * in[(int)(c.y * 4.0f)];
    c += (float4)(1.0f, 0.5f, 0.25f, 2.0f);
  }
  c = (float4)(8.0f, 5.0f, 4.0f, 19.0f);
  do {
    s -= c * in[(int)(c.z * 8.0f) + 100];
    c -= (float4)(1.0f, 0.5f, 0.25f, 4.0f);
  } while (!(c.w <= 0.0f));
  *out = s;
}

// So they do if an inner loop increments another element of the same vector.
// CHECK-LABEL: @window(
// CHECK-NOT: br
// CHECK-COUNT-9: load float
// CHECK-NOT: load float
// CHECK: ret void
kernel void window(global float *out, global const float *in) {
  float s = 0;
  float2 c;
  for (c.y = 0; c.y < 3; c.y++)
    for (c.x = 0; c.x < 3; c.x++)
      s += in[(int)c.y * 80 + (int)c.x];
  *out = s;
}

// An outer loop resets one element. The initial values of the others are unknown, and so are the
// trip counts of loops that they control.
// CHECK-LABEL: @restarted_counter(
// CHECK-COUNT-3: load float
// CHECK: fcmp olt
// CHECK-NOT: fcmp
// CHECK: ret void
kernel void restarted_counter(global float4 *out, global const float *in, int n) {
  float4 c = in[n], s = 0;
  for (int i = 0; i < n; ++i) {
    c.x = 0.0f;
    do {
      s += c * *in++;
      c += (float4)(1.0f, 0.5f, 0.25f, 2.0f);
    } while (c.x < 2.0f);
    do
      c += (float4)(1.0f, 0.5f, 0.25f, 2.0f);
    while (c.y < 9.0f);
  }
  *out = s + c;
}

// Not scalarised: the next value of the element depends
// on other elements, which would be computed twice.
// CHECK-LABEL: @mixed_elements(
// CHECK-COUNT-1: fmul
// CHECK-NOT: fmul
// CHECK: ret void
kernel void mixed_elements(global float4 *out, const global float4 *in) {
  float4 p = *in;
  while (p.x < 100.0f)
    p = p.yzwx * p;
  *out = p;
}
