// Restricts loops to the iterations in which their body isn't skipped.
// RUN: kclc %s '--link-options=-llvm -print-after=kgpu-guard-exits' 2>&1 >/dev/null | FileCheck %s

// CHECK-LABEL: @window(
// CHECK: %[[FIRST:.*]] = call i32 @llvm.smax.i32(
// CHECK: phi i32 [ %[[FIRST]],
// CHECK: %[[RANGE:.*]] = select i1 {{.*}}, i1 true, i1
// CHECK: br i1 %[[RANGE]], label
// CHECK: and i1 true, true
kernel void window(global float *out, global const float *a, int width, int radius) {
  int x = get_global_id(0);
  float sum = 0;
  for (int k = -radius; k <= radius; ++k)
    if (x + k >= 0 && x + k < width)
      sum += a[x + k];
  out[x] = sum;
}

// Not restricted: the last value of t is a result, and a store can't be skipped.
// CHECK-LABEL: @used(
// CHECK-NOT: i1 true
kernel void used(global int *out, global const int *a, int taps) {
  int x = get_global_id(0), t, sum = 0;
  for (t = 0; t < taps; t++)
    if (t <= x)
      sum += a[t];
  out[x] = sum + t;
}

// CHECK-LABEL: @stored(
// CHECK-NOT: i1 true
kernel void stored(global int *out, global const int *a, int taps) {
  int x = get_global_id(0), sum = 0;
  for (int t = 0; t < taps; t++) {
    out[t] = x;
    if (t <= x)
      sum += a[t];
  }
  out[x] = sum;
}

// Left to the unroller.
// CHECK-LABEL: @short_(
// CHECK-NOT: i1 true
kernel void short_(global int *out, global const int *a) {
  int x = get_global_id(0), sum = 0;
  for (int t = 0; t < 5; t++)
    if (t <= x)
      sum += a[t];
  out[x] = sum;
}
