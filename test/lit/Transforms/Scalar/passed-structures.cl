// RUN: kclc --print=ir -O2 %s | FileCheck %s

// A kernel reads a structure argument in the memory
// of the runtime, unless it modifies its copy.
struct Weights {
  float values[16];
  int count;
};

// CHECK-LABEL: void @reads(
// CHECK-NOT: alloca
// CHECK: ret void
kernel void reads(global float *out, struct Weights w) {
  int i = get_global_id(0);
  out[i] *= w.values[i % w.count];
}

// CHECK-LABEL: void @writes(
// CHECK: alloca
kernel void writes(global float *out, struct Weights w) {
  int i = get_global_id(0);
  w.values[i & 15] += 1;
  out[i] *= w.values[i % w.count];
}
