// Sub-group operations that only exchange registers don't order memory accesses, so the load is
// hoisted out of the loop. At a barrier, other lanes may have written to memory.
// RUN: kclc --print ir -cl-std=CL2.0 %s | FileCheck %s

// CHECK-LABEL: @asks(
// CHECK: load i32
// CHECK: phi
// CHECK-NOT: load
// CHECK: call {{.*}}@llvm.kgpu.sub.group.broadcast
// CHECK-NOT: load
// CHECK: ret void
kernel void asks(global uint *out, global const uint *in, uint n) {
  const int i = get_global_id(0);
  uint sum = 0;
  for (uint k = 0; k < n; k++)
    sum += sub_group_broadcast(i, k) * in[i];
  out[i] = sum;
}

// CHECK-LABEL: @meets(
// CHECK: phi
// CHECK: call {{.*}}@llvm.kgpu.sub.group.barrier
// CHECK: load i32
// CHECK: ret void
kernel void meets(global uint *out, global const uint *in, uint n) {
  const int i = get_global_id(0);
  uint sum = 0;
  for (uint k = 0; k < n; k++) {
    sub_group_barrier(CLK_GLOBAL_MEM_FENCE);
    sum += sub_group_broadcast(i, k) * in[i];
  }
  out[i] = sum;
}

// Old programs wait for a volatile variable without a fence.
// CHECK-LABEL: @waits(
// CHECK: load i32
// CHECK: load volatile i32
// CHECK: load i32
// CHECK: ret void
kernel void waits(global uint *out, global const uint *in,
                  global const volatile int *flag) {
  const int i = get_global_id(0);
  const uint before = in[i];
  while (!*flag)
    ;
  out[i] = in[i] - before;
}
