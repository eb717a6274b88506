// Chips whose local memory is in global memory need fences for it. All chips need one between
// writing and reading an image. The model of the GPU has no caches, so its results don't show
// whether a fence is missing.
// RUN: kclc --chip=k610v1 -cl-std=CL2.0 --link --print=report %s | FileCheck %s
// CHECK-LABEL: Disassembled machine code

#pragma OPENCL EXTENSION cl_khr_int64_base_atomics : enable
#define IN_GROUP memory_scope_work_group

// CHECK: stg.u32
// CHECK: fence.g
// CHECK: stg.u32
// CHECK: end;
kernel void released(local int *data, local atomic_int *flag) {
  *data = 1;
  atomic_store_explicit(flag, 1, memory_order_release, IN_GROUP);
}

// CHECK: stg.u32
// CHECK: fence.g
// CHECK: stg.u32
// CHECK: end;
kernel void fenced(local int *data, local atomic_int *flag) {
  *data = 1;
  atomic_work_item_fence(CLK_LOCAL_MEM_FENCE, memory_order_release, IN_GROUP);
  atomic_store_explicit(flag, 1, memory_order_relaxed, IN_GROUP);
}

// CHECK: ldg.u32
// CHECK: fence.g
// CHECK: ldg.u32
// CHECK: end;
kernel void acquired(local int *data, local atomic_int *flag, global int *to) {
  *to = atomic_load_explicit(flag, memory_order_acquire, IN_GROUP) + *data;
}

// A lock replaces the atomic operation that the chip lacks.
// CHECK: atomic.cmpxchg
// CHECK: fence.g
// CHECK: ldg.u32 {{.*}}, 2;
// CHECK: stg.u32 {{.*}}, 2;
// CHECK: fence.g
// CHECK: atomic.xchg
// CHECK: end;
kernel void locked(local long *sum) { atom_add(sum, 5L); }

// CHECK: stib
// CHECK: fence.g
// CHECK: ldib
// CHECK: stib
// CHECK: fence.g
// CHECK: ldib
// CHECK: end;
kernel void redrawn(read_write image2d_t image, global uint4 *to) {
  const int i = get_global_id(0);
  write_imageui(image, (int2)(i, 0), (uint4)i);
  atomic_work_item_fence(CLK_IMAGE_MEM_FENCE, memory_order_acq_rel,
                         memory_scope_work_item);
  to[0] = read_imageui(image, (int2)(i, 0));
  write_imageui(image, (int2)(i, 1), (uint4)i);
  sub_group_barrier(CLK_IMAGE_MEM_FENCE);
  to[1] = read_imageui(image, (int2)(i, 1));
}
