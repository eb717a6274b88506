// An enqueued block becomes a kernel. Its parameters are the captured values, which are passed in
// one buffer, and the pointers to local memory.
// RUN: front-end --lower %s | FileCheck %s
// RUN: front-end --lower -g %s | FileCheck %s --check-prefix=DEBUG

// CHECK-LABEL: define dso_local spir_kernel void @k(i16 "kgpu.attr"="_queue_"
// CHECK: [[A:%.*]] = alloca [74 x i8]
// CHECK: [[R:%.*]] = call i32 @__enqueue_kernel(i32 {{.*}}, i32 1, i8 addrspace(4)* {{.*}}, i32 1, i8 addrspace(4)* {{.*}}, i8 addrspace(4)* {{.*}}, i32 ptrtoint ({{.*}} @__k_block_invoke_kernel to i32), i32 9, i32 74,
// CHECK: icmp ne i32 [[R]], 0
// CHECK: call i32 @__enqueue_kernel({{.*}}, i32 0, i8 addrspace(4)* null, i8 addrspace(4)* null, i32 ptrtoint ({{.*}} @__k_block_invoke_kernel to i32), i32 9, i32 74,
// CHECK: call i32 @llvm.kgpu.get.max.sub.group.size()

// CHECK: define spir_kernel void @__k_block_invoke_kernel(i32 addrspace(1)* %{{.*}}, i32 %{{.*}}, i32 "kgpu-handed-slot"="3" %{{.*}}, i32 %{{.*}}, %struct.S addrspace(1)* {{.*}}, i8 addrspace(3)* %{{.*}}, i8 addrspace(3)* %{{.*}})
// CHECK: call void @llvm.opencl.kernel.argument.samplert.fake.use(
// CHECK: call void @__k_block_invoke(
// CHECK-NOT: @__k_block_invoke to

// The kernel queries the sub-group size of the block, so both have the same.
// CHECK: "kgpu.attr"="kernel has_kek_enqueue Acc16Bit 3"
// CHECK: "kgpu.attr"="kernel Acc16Bit 3 _enqueued_block_invoker_"
// CHECK: !opencl.kernels = !{!{{.*}}, [[K:!.*]]}
// CHECK: [[K]] = !{{{.*}} @__k_block_invoke_kernel, [[T:!.*]], [[I:!.*]]}
// CHECK: [[T]] = !{!"arg_name_type", !"void*", !"int", !"sampler_t", !"int", !"struct", !"void*", !"void*"}
// CHECK: [[I]] = !{!"kernel_index", i32 2}

// With debug information, the program gets the reason if a call fails.
// DEBUG: [[R:%.*]] = call i32 @__enqueue_kernel(
// DEBUG-NEXT: store i32 [[R]],

struct S {
  short a, b, c;
};

kernel void k(queue_t queue, global int *out, int v, struct S s, sampler_t t) {
  clk_event_t done, first = create_user_event();
  size_t size[2] = {v, 7};
  ndrange_t range = ndrange_2D(size);
  void (^work)(local void *, local void *) =
      ^(local void *x, local void *y) {
        out[get_global_id(0)] = v + s.c;
        sampler_t u = t;
      };
  int r = enqueue_kernel(queue, CLK_ENQUEUE_FLAGS_WAIT_KERNEL, range, 1, &first,
                         &done, work, 64, v);
  enqueue_kernel(get_default_queue(), CLK_ENQUEUE_FLAGS_NO_WAIT, range, work, 1,
                 1);
  out[0] = r + get_kernel_preferred_work_group_size_multiple(work);
}
