; Splits the 64-bit operands of sub-group operations and exclusive accesses.
; RUN: kclc-opt -run=KGPUEmulate,instsimplify %s | FileCheck %s

; CHECK-LABEL: @lanes(
; CHECK-NOT: i64 @llvm.kgpu
; CHECK: [[V:%.*]] = call <2 x i32> @llvm.kgpu.icreate.map2.v2i32.i32(i32 %a_0, i32 %a_1)
; CHECK: call <2 x i32> @llvm.kgpu.sub.group.broadcast.int.v2i32(<2 x i32> [[V]], i32 %n, i32 0)
; CHECK: call <2 x i32> @llvm.kgpu.subgroup.reduce.int.v2i32(i32 0, <2 x i32> {{.*}}, <2 x i32> {{.*}})
; CHECK: call i32 @llvm.kgpu.subgroup.iquadswap.i32(i32 {{.*}}, i32 1)
; CHECK: call i32 @llvm.kgpu.subgroup.iquadswap.i32(i32 {{.*}}, i32 1)
; CHECK: [[L:%.*]] = call i1 @llvm.kgpu.subgroup.iallequal.i32(
; CHECK: [[H:%.*]] = call i1 @llvm.kgpu.subgroup.iallequal.i32(
; CHECK: and i1 [[L]], [[H]]
define i1 @lanes(i64* %p, i32 %n) {
  %a = load i64, i64* %p
  %b = call i64 @llvm.kgpu.sub.group.broadcast.int.i64(i64 %a, i32 %n, i32 0)
  %c = call i64 @llvm.kgpu.subgroup.reduce.int.i64(i32 0, i64 0, i64 %b)
  %d = call i64 @llvm.kgpu.subgroup.iquadswap.i64(i64 %c, i32 1)
  %e = call i1 @llvm.kgpu.subgroup.iallequal.i64(i64 %d)
  ret i1 %e
}

; CHECK-LABEL: @exclusive(
; CHECK: [[P:%.*]] = bitcast i64 addrspace(1)* %p to <2 x i32> addrspace(1)*
; CHECK: [[V:%.*]] = call <2 x i32> @llvm.kgpu.vec.Ldx.v2i32.p1v2i32.i32.i32(<2 x i32> addrspace(1)* [[P]], i32 0, i32 1)
; CHECK: call i1 @llvm.kgpu.vec.Stx.i1.p1v2i32.v2i32.i32.i32(<2 x i32> addrspace(1)* {{.*}}, <2 x i32> {{.*}}, i32 0, i32 1)
define i1 @exclusive(i64 addrspace(1)* %p) {
  %a = call i64 @llvm.kgpu.Ldx.i64.p1i64.i32.i32(i64 addrspace(1)* %p, i32 0, i32 1)
  %b = add i64 %a, 1
  %c = call i1 @llvm.kgpu.Stx.i1.p1i64.i64.i32.i32(i64 addrspace(1)* %p, i64 %b, i32 0, i32 1)
  ret i1 %c
}

; CHECK-LABEL: @uniform(
; CHECK: call <2 x i32> @llvm.kgpu.global.vec.get.reg.v2i32.p0v2i32(<2 x i32>* bitcast (i64* @wide to <2 x i32>*), i32 0, i32 2)
@wide = external constant i64
define i64 @uniform() {
  %a = call i64 @llvm.kgpu.global.iget.reg.i64.p0i64(i64* @wide, i32 0, i32 1)
  ret i64 %a
}

declare i64 @llvm.kgpu.global.iget.reg.i64.p0i64(i64*, i32, i32)
declare i64 @llvm.kgpu.sub.group.broadcast.int.i64(i64, i32, i32)
declare i64 @llvm.kgpu.subgroup.reduce.int.i64(i32, i64, i64)
declare i64 @llvm.kgpu.subgroup.iquadswap.i64(i64, i32)
declare i1 @llvm.kgpu.subgroup.iallequal.i64(i64)
declare i64 @llvm.kgpu.Ldx.i64.p1i64.i32.i32(i64 addrspace(1)*, i32, i32)
declare i1 @llvm.kgpu.Stx.i1.p1i64.i64.i32.i32(i64 addrspace(1)*, i64, i32, i32)

; The hint for consecutive registers is applied to the halves. Loads of different objects can't be
; merged, so they get no hint.
; CHECK-LABEL: @combined(
; CHECK: call void @llvm.kgpu.icombine4.i32(i32 %a_0, i32 %a_1, i32 %b_0, i32 %b_1)
; CHECK: call void @llvm.kgpu.icombine4.i32(i32 %{{.*}}, i32 0, i32 %a_0, i32 %a_1)
; CHECK-NOT: call void
define void @combined(i64* %p, i64* %q, i32 %n) {
  %a = load i64, i64* %p
  %b = load i64, i64* %p
  %c = load i64, i64* %q
  %m = add i32 %n, 1
  %w = zext i32 %m to i64
  call void @llvm.kgpu.icombine2.i64(i64 %a, i64 %b)
  call void @llvm.kgpu.icombine2.i64(i64 %w, i64 %a)
  call void @llvm.kgpu.icombine2.i64(i64 %a, i64 %c)
  ret void
}
declare void @llvm.kgpu.icombine2.i64(i64, i64)
