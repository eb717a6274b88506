// Calls of built-in functions are lowered to intrinsics and instructions.
// RUN: front-end -lower %s | FileCheck %s
// RUN: front-end -lower -64 %s | FileCheck %s --check-prefix=WIDE

kernel void queries(global uint *o) {
  o[get_global_id(0)] = get_work_dim();
  barrier(CLK_LOCAL_MEM_FENCE);
  work_group_barrier(CLK_GLOBAL_MEM_FENCE);
  work_group_barrier(CLK_GLOBAL_MEM_FENCE, memory_scope_device);
}
// CHECK-LABEL: @queries(
// CHECK: call i32 @llvm.opencl.get.work.dim()
// CHECK: call i32 @llvm.opencl.get.global.id(i32 0)
// CHECK: call void @llvm.kstr.barrier(i32 1)
// CHECK: call void @llvm.kstr.barrier(i32 2)
// CHECK: call void @llvm.kgpu.work.group.barrier(i32 2, i32 2)
// WIDE: %[[ID:.*]] = call i32 @llvm.opencl.get.global.id(i32 0)
// WIDE: zext i32 %[[ID]] to i64

kernel void atomics(global uint *p, local int *q, global atomic_int *a,
                    local atomic_uint *b, int order) {
  atomic_inc(q);
  atomic_max(p, atomic_add(p, 2u));
  atomic_fetch_min_explicit(a, 1, memory_order_relaxed,
                            memory_scope_work_group);
  atomic_store(b, atomic_load_explicit(b, order, memory_scope_device));
  int old = 3;
  atomic_compare_exchange_weak(a, &old, 4);
}
// CHECK-LABEL: @atomics(
// CHECK: call i32 @llvm.kstr.atomic.inc.i32.p3i32(
// CHECK: call i32 @llvm.atomic.load.add.i32.p1i32(
// CHECK: call i32 @llvm.atomic.load.umax.i32.p1i32(
// CHECK: atomicrmw min i32 addrspace(1)* %{{.*}}, i32 1 syncscope("memory_scope_workgroup") monotonic
// CHECK: switch i32 %{{.*}}, label %[[RELAXED:.*]] [
// CHECK: [[RELAXED]]:
// CHECK: load atomic i32, i32 addrspace(3)* %{{.*}} syncscope("memory_scope_device") monotonic
// CHECK: load atomic i32, i32 addrspace(3)* %{{.*}} syncscope("memory_scope_device") seq_cst
// CHECK: store atomic i32 {{.*}} syncscope("memory_scope_device") seq_cst
// CHECK: cmpxchg weak i32 addrspace(1)* %{{.*}} syncscope("memory_scope_device") seq_cst seq_cst

kernel void print(global float4 *p) { printf("%v4f %d\n", p[0], 3); }
// CHECK-LABEL: @print(
// CHECK: call i32 (...) @llvm.kgpu.printf(i8 addrspace(2)* {{.*}}, <4 x float> %{{.*}}, i32 3)

// Memory that isn't shared is only visible to one device.
// CHECK-LABEL: @scopes(
// CHECK: atomicrmw add {{.*}} syncscope("memory_scope_device") monotonic
// CHECK: atomicrmw add {{.*}} syncscope("memory_scope_all_svm_devices") monotonic
// CHECK: atomicrmw add {{.*}} syncscope("memory_scope_device") acq_rel
kernel void scopes(__attribute__((nosvm)) global atomic_int *a,
                   global atomic_int *b) {
  atomic_fetch_add_explicit(&a[3], 1, memory_order_relaxed,
                            memory_scope_all_svm_devices);
  atomic_fetch_add_explicit(&b[3], 1, memory_order_relaxed,
                            memory_scope_all_svm_devices);
  atomic_fetch_add_explicit(b, 1, memory_order_acq_rel);
}
