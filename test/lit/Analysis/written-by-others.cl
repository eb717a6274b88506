// A function that waits for stores of other work-items has to load again, although it only loads
// through its restrict pointer itself.
// RUN: kclc --print ir %s | FileCheck %s

// CHECK-LABEL: @wait_for_change(
// CHECK: %[[BEFORE:.*]] = load i32
// CHECK: load volatile i32
// CHECK: call void @llvm.kstr.mem.fence(
// CHECK: %[[NOW:.*]] = load i32
// CHECK: sub {{.*}}%[[NOW]], %[[BEFORE]]
int wait_for_change(global const int *restrict data, global volatile int *flag,
                    int i) {
  const int before = data[i];
  while (!*flag)
    ;
  mem_fence(CLK_GLOBAL_MEM_FENCE);
  return data[i] - before;
}

kernel void exchange(global int *data, global volatile int *flag,
                     global int *changes) {
  const int i = get_local_id(0);
  if (get_group_id(0) == 0) {
    data[i] = i + 5;
    mem_fence(CLK_GLOBAL_MEM_FENCE);
    *flag = 1;
  } else {
    changes[i] = wait_for_change(data, flag, i);
  }
}
