// Functions that represent intrinsics, in ray-tracing kernels only.
// RUN: kclc %s -cl-ray-tracing-kernel | FileCheck %s
// RUN: kclc %s | FileCheck %s --check-prefix=PLAIN
// RUN: not kclc %s -cl-ray-tracing-kernel -DWRONG=1 2>&1 | FileCheck %s --check-prefix=WRONG
// PLAIN: call {{.*}} @llvm_kgpu_rtu(
// WRONG: error: 'llvm_kgpu_ldib_uint2' is declared with wrong types
uint8 llvm_kgpu_rtu(private char *node, uint a, float8 ray, uint b);
uint4 llvm_kgpu_ldib_uint4(uint a, uint b, uint c, uint2 address);
uint llvm_kgpu_ldib_uint1(uint a, uint b, uint c, uint address);

// CHECK-LABEL: define {{.*}} @trace(
// CHECK: call <8 x i32> @llvm.kgpu.rtu.p0i8({{.*}}, i32 1, <8 x float> {{.*}}, i32 2)
// CHECK: call <4 x i32> @llvm.kgpu.load.uav.v4i32.v2i32(i32 1, i32 2, i32 3,
// CHECK: [[ONE:%.*]] = {{.*}}call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(
// CHECK: extractelement <1 x i32> [[ONE]], i64 0
kernel void trace(global uint8 *p, global uint4 *q, global uint *r, float8 ray) {
  *p = llvm_kgpu_rtu(0, 1, ray, 2);
  *q = llvm_kgpu_ldib_uint4(1, 2, 3, (uint2)(4));
  *r = llvm_kgpu_ldib_uint1(1, 2, 3, *r);
}

#ifdef WRONG
uint2 llvm_kgpu_ldib_uint2(float a);
kernel void wrong(global uint2 *p) { *p = llvm_kgpu_ldib_uint2(1); }
#endif
