// RUN: kclc --link --chip=0x44021400 --print=report %s | FileCheck %s

// While the branch waits for its condition, the next iteration begins.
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
