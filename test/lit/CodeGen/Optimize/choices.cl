// RUN: kclc --link --chip=k810v1 --print=report %s | FileCheck %s
// RUN: kclc --link --chip=k610v1 --print=report %s | FileCheck --check-prefix=OLD %s
// RUN: kclc --link --chip=k810v1 --print=report -cl-unsafe-math-optimizations %s | FileCheck --check-prefix=UNSIGNED %s

// The comparison isn't inverted.
// CHECK: cmps.f.le [[C:r.*]], r
// CHECK-NOT: xor
// CHECK: sel.b32
kernel void ordered(global float *a) {
  const int i = get_global_id(0);
  a[i] = a[i] <= a[i + 1] ? a[i + 2] : a[i + 3];
}

// CHECK: cmpv.s.lt [[C:r[0-9]+[.][xyzw]]], r
// CHECK-NOT: sel
// CHECK: and.b {{.*}}[[C]]
kernel void masked(global int *a) {
  const int i = get_global_id(0);
  const int x = a[i], y = a[i + 1];
  a[i] = x < y ? x : 0;
}

// With opposite addends the result is -0.0, but the sum of the negated addends is 0.0.
// CHECK: add.f.div2
// CHECK: mad.f32 r
// CHECK: mul.f {{.*}}(neg)(2.0)
// UNSIGNED: add.f.div2
// UNSIGNED: mad.f32.mul2
// OLD: add.f
// OLD: mul.f
kernel void scaled(global float *a) {
  const int i = get_global_id(0);
  a[i] = (a[i] + a[i + 1]) * 0.5f;
  a[i + 7] = mad(a[i + 2], a[i + 3], a[i + 4]) * -2.0f;
}
