// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// While the branch waits for its condition, arithmetic of the next iteration is executed.
kernel void follow(global int *out, global const int *next, int i) {
  do
    i = next[(i ^ 5) & 1023];
  while (i != 7);
  *out = i;
}
// CHECK: xor.b
// CHECK: ldg
// CHECK: xor.b
// CHECK: br {{!?}}p0.x, #-

// The induction variable and its next value, which is
// available early, are both incremented without a copy.
kernel void count(global float *out, global int *step, int last) {
  float z = *out;
#pragma unroll 1
  for (int n = 0; n < last; ++n)
    z = z * 0.5f + (*step += n);
  *out = z;
}
// CHECK: (sy)add.s
// CHECK-NOT: mov.f32f32
// CHECK: br {{!?}}p0.x, #-
