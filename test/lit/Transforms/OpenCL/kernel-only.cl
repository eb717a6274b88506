// With -kernel-only, a program keeps the kernels of all blocks that can run: those enqueued by the
// kernel, by functions that it calls, by other blocks, and through variables.
// RUN: kclc --link --print=report -cl-std=CL2.0 -O0 '--link-options=-llvm -kernel-only=k' %s | FileCheck %s
// RUN: kclc --64 --link --print=report -cl-std=CL2.0 -O3 '--link-options=-llvm -kernel-only=k' %s | FileCheck %s

// As a binary, the program is optimised again before it is linked.
// RUN: kclc -cl-std=CL2.0 --print=nothing --output=%t %s
// RUN: kclc --link --print=report '--link-options=-run-prelink-opt-pass -llvm -kernel-only=k' %t | FileCheck %s

// The kernel can be in another source.
// RUN: echo 'void start(global int *p); kernel void far(global int *p) { start(p); }' > %t.cl
// RUN: kclc --link --print=report -cl-std=CL2.0 '--link-options=-llvm -kernel-only=far' %t.cl %s | FileCheck %s --check-prefix=FAR
// FAR-DAG: {{^}}kernel far:
// FAR-DAG: {{^}}kernel __start_block_invoke_kernel:
// FAR-DAG: {{^}}kernel __start_block_invoke_2_kernel:
// FAR-NOT: {{^}}kernel
// FAR:     {{^}}{

// That kernel may call one of this source, whose work-groups can have another size. If each source is
// optimised on its own first, this one keeps the blocks of all kernels.
// RUN: echo 'void other(global int *p); kernel void far(global int *p) { other(p); }' > %t.calls.cl
// RUN: kclc --link --print=report -cl-std=CL2.0 '--link-options=-run-prelink-opt-pass -llvm -kernel-only=far' %t.calls.cl %s | FileCheck %s --check-prefix=CALLS
// CALLS-DAG: {{^}}kernel far:
// CALLS-DAG: {{^}}kernel __other_block_invoke_kernel:
// CALLS-NOT: "reqd_work_group_size[0]": "8"

// CHECK-DAG: {{^}}kernel k:
// CHECK-DAG: {{^}}kernel __k_block_invoke_2_kernel:
// CHECK-DAG: {{^}}kernel __start_block_invoke_kernel:
// CHECK-DAG: {{^}}kernel __start_block_invoke_2_kernel:
// CHECK-DAG: {{^}}kernel shared_block_invoke_kernel:
// CHECK-NOT: {{^}}kernel
// CHECK:     {{^}}{

#define ENQUEUE(BLOCK) enqueue_kernel(get_default_queue(), 0, ndrange_1D(1), BLOCK)

void (^const shared)(void) = ^{ };

void start(global int *p) {
  ENQUEUE(^{
    p[0] = 1;
    ENQUEUE(^{ p[1] = 2; });
  });
}

kernel void k(global int *p) {
  void (^called)(void) = ^{ start(p); };
  ENQUEUE(^{ ENQUEUE(shared); });
  called();
  void (^unused)(void) = ^{ ENQUEUE(^{ p[2] = 3; }); };
}

__attribute__((reqd_work_group_size(8, 1, 1)))
kernel void other(global int *p) {
  ENQUEUE(^{ p[3] = 4; });
}
