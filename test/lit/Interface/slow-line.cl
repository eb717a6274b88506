// RUN: run-kernels %s %t --lines --chip=k720v1 | FileCheck %s
//
// Nearly all of the time is spent in one line, which
// divides by a value that is only known at run time.

kernel void ring(global const int *in, global int *out, int length) {
  int i = get_global_id(0);
  int sum = in[i];
  for (int k = 1; k < 16; ++k)
    sum += in[i * k % length];
  out[i] = sum / 16;
}

// CHECK: slow-line.cl: ring (32 x 8 work-items in groups of 16 x 4) ran
// CHECK-NEXT: cycles a wave of 64 work-items, limited by its instructions
// CHECK-NEXT: share
// CHECK-NEXT: {{^ *[89][0-9]%.*}} slow-line.cl:10  sum += in[i * k % length];

// The generated arguments can be changed.
// RUN: sed -i 's/"values",/"values", 7,/' %t/index.json
// RUN: run-kernels %t %t.again --lines | FileCheck %s --check-prefix=AGAIN
// AGAIN: slow-line.cl: ran
