; Splits operations, loads and intrinsics into scalars. Vectors
; that are stored or passed as a whole are assembled once.
; RUN: kclc-opt -run=KGPUScalarization %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @whole(
; CHECK: %[[A1:.*]] = extractelement <4 x float> %a, i32 1
; CHECK: %x_0 = call float @llvm.kgpu.fload.component.f32.p1v4f32(<4 x float> addrspace(1)* %p, i32 0, i32 8, i32 1)
; CHECK: %x_3 = call float @llvm.kgpu.fload.component.f32.p1v4f32(<4 x float> addrspace(1)* %p, i32 3, i32 4, i32 1)
; CHECK: fadd fast float %x_1, %[[A1]]
; CHECK: call float @llvm.kgpu.max.f32(float %s_2, float 0.000000e+00)
; CHECK: %[[M:.*]] = call <4 x float> @llvm.kgpu.fcreate.map4.v4f32.f32(float %m_0, float %m_1, float %m_2, float %m_3)
; CHECK-NEXT: store <4 x float> %[[M]], <4 x float> addrspace(1)* %p, align 16
; CHECK-NEXT: call <4 x float> @other(<4 x float> %[[M]])
; CHECK-NEXT: ret <4 x float> %[[M]]
define <4 x float> @whole(<4 x float> %a, <4 x float> addrspace(1)* %p) {
  %x = load volatile <4 x float>, <4 x float> addrspace(1)* %p, align 8
  %s = fadd fast <4 x float> %x, %a
  %m = call <4 x float> @llvm.kgpu.max.v4f32(<4 x float> %s, <4 x float> <float 1.0, float 2.0, float undef, float 3.0>)
  store <4 x float> %m, <4 x float> addrspace(1)* %p
  call <4 x float> @other(<4 x float> %m)
  ret <4 x float> %m
}

; CHECK-LABEL: @types(
; CHECK: call float @llvm.sqrt.f32(
; CHECK: call i32 @llvm.kstr.f322s32.i32.f32(float %{{.*}}, i1 false, i8 0)
define <2 x i32> @types(<2 x float> %a) {
  %s = call <2 x float> @llvm.sqrt.v2f32(<2 x float> %a)
  %c = call <2 x i32> @llvm.kstr.f322s32.v2i32.v2f32(<2 x float> %a, i1 false, i8 0)
  %t = fptosi <2 x float> %s to <2 x i32>
  %r = add <2 x i32> %c, %t
  ret <2 x i32> %r
}

; CHECK-LABEL: @dot(
; CHECK: %[[P:.*]] = fmul float
; CHECK: %[[Q:.*]] = call float @llvm.kgpu.mad.f32(float %{{.*}}, float %{{.*}}, float %[[P]])
; CHECK: %[[R:.*]] = call float @llvm.kgpu.mad.f32(float %{{.*}}, float %{{.*}}, float %[[Q]])
; CHECK-NEXT: ret float %[[R]]
define float @dot(<4 x float> %a, <4 x float> %b) {
  %r = call float @llvm.kgpu.dp3(<4 x float> %a, <4 x float> %b)
  ret float %r
}

; The code after a noreturn call remains, since instruction selection needs a terminator.
; CHECK-LABEL: @forever(
; CHECK: call void @loop()
; CHECK-NEXT: ret void
define void @forever() {
  call void @loop() noreturn
  ret void
}
declare void @loop()

; The halves of 64-bit elements become elements themselves.
; RUN: kclc-opt -run=KGPUScalarization,KGPUEmulate,dce %s | FileCheck %s --check-prefix=WIDE
; WIDE-LABEL: @wide(
; WIDE: %x_0_0 = call i32 @llvm.kgpu.iload.component.i32.p0v4i32(<4 x i32>* %{{.*}}, i32 0, i32 16, i32 0)
; WIDE: %x_1_3 = call i32 @llvm.kgpu.iload.component.i32.p0v4i32(<4 x i32>* %{{.*}}, i32 3, i32 4, i32 0)
; WIDE: %[[V:.*]] = call <4 x i32> @llvm.kgpu.icreate.map4.v4i32.i32(i32 %x_1_2, i32 %x_1_3, i32 %x_0_0, i32 %x_0_1)
; WIDE: store <4 x i32> %[[V]],
; WIDE: store <4 x i32> <i32 1, i32 0, i32 705032704, i32 1>,
define void @wide(<2 x i64>* %p) {
  %x = load <2 x i64>, <2 x i64>* %p
  %y = shufflevector <2 x i64> %x, <2 x i64> undef, <2 x i32> <i32 1, i32 0>
  store <2 x i64> %y, <2 x i64>* %p
  store <2 x i64> <i64 1, i64 5000000000>, <2 x i64>* %p
  ret void
}

declare <4 x float> @other(<4 x float>)
declare <4 x float> @llvm.kgpu.max.v4f32(<4 x float>, <4 x float>)
declare <2 x float> @llvm.sqrt.v2f32(<2 x float>)
declare <2 x i32> @llvm.kstr.f322s32.v2i32.v2f32(<2 x float>, i1, i8)
declare float @llvm.kgpu.dp3(<4 x float>, <4 x float>)

; With an option, the elements of a shader's vectors get metadata that marks them as components.
; They keep the metadata of the load.
; RUN: sed 's/^!0 = .*/&\n@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>/' %s > %t.ll
; RUN: kclc-opt -run=KGPUScalarization -enable-large-combine %t.ll | FileCheck %s --check-prefix=MARKED
; MARKED-LABEL: @marked(
; MARKED: %x_0 = call float @llvm.kgpu.fload.component{{.*}} !read_only_global_uniform_load {{![0-9]+}}, !combine ![[X0:[0-9]+]]
; MARKED: %y_0 = fneg float %x_0, !combine ![[Y0:[0-9]+]]
; MARKED: %y_4 = fneg float %x_4, !combine ![[Y4:[0-9]+]]
; MARKED: ![[X0]] = !{![[X:[0-9]+]], i32 0}
; MARKED: ![[X]] = distinct !{}
; MARKED: ![[Y0]] = !{![[Y:[0-9]+]], i32 0}
; MARKED: ![[Y4]] = !{![[Z:[0-9]+]], i32 0}
define <8 x float> @marked(<8 x float> addrspace(1)* %p) {
  %x = load <8 x float>, <8 x float> addrspace(1)* %p, !read_only_global_uniform_load !0
  %y = fneg <8 x float> %x
  ret <8 x float> %y
}
!0 = !{}
