// RUN: kclc --link --chip=k810v1 --link-options=" -llvm -enable-machine-sink" --print=report %s | FileCheck %s

// The product sinks into the only path that uses it.
// CHECK: br
// CHECK: mul.f
kernel void sides(global float *a, int n) {
  const int i = get_global_id(0);
  const float x = a[i], y = x * a[i + 1];
  if (i < n)
    a[i + 2] = y;
  else
    a[i + 3] = x;
}
