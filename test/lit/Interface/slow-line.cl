// RUN: run-kernels %s %t --lines --chip=k720v1 | FileCheck %s
//
// One line takes nearly all of the time: it divides by a number that is only known
// when the kernel runs.

kernel void ring(global const int *in, global int *out, int length) {
  int i = get_global_id(0);
  int sum = in[i];
  for (int k = 1; k < 16; ++k)
    sum += in[(i + k) % length];
  out[i] = sum / 16;
}

// CHECK: slow-line.cl: ring ran
// CHECK-NEXT: cycles a wave, limited by its instructions
// CHECK-NEXT: share
// CHECK-NEXT: {{^ *[89][0-9]%.*}} slow-line.cl:10  sum += in[(i + k) % length];

// The arguments that it made up can be changed.
// RUN: sed -i 's/"values",/"values", 7,/' %t/index.json
// RUN: run-kernels %t %t.again --lines | FileCheck %s --check-prefix=AGAIN
// AGAIN: slow-line.cl: ran
