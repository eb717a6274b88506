; The index of a texel's sample follows x and y, or the layer. Some drivers pass it in a
; separate operand, others as a coordinate.
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s

; CHECK-DAG: and.b r1.y, r0.x, 3;
; CHECK-DAG: isamm (f32)(xooo){{.*}}, r0.w, s#0, t#0;
; CHECK-DAG: and.b r3.x, r0.x, 2;
; CHECK-DAG: isamm (f32)(xooo){{.*}}, r2.z, s#0, t#0;
; CHECK-DAG: and.b r2.y, r0.x, 1;
; CHECK-DAG: isamm.a (f32)(xooo){{.*}}, r1.z, s#0, t#0;

@image = external constant i8

define void @main() {
  %i = call i32 @item()
  %x = insertelement <2 x i32> undef, i32 %i, i32 0
  %at = insertelement <2 x i32> %x, i32 5, i32 1
  %n = and i32 %i, 3
  %a = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at, i32 %n, <2 x i32> <i32 8, i32 65>, i32 -1, i32 0)
  %m = and i32 %i, 2
  %xyz = shufflevector <2 x i32> %at, <2 x i32> undef, <3 x i32> <i32 0, i32 1, i32 undef>
  %whole = insertelement <3 x i32> %xyz, i32 %m, i32 2
  %b = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v3i32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <3 x i32> %whole, i32 0)
  %k = and i32 %i, 1
  %layer = insertelement <3 x i32> %xyz, i32 7, i32 2
  %c = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v3i32(i8* @image, <3 x i32> %layer, i32 %k, <2 x i32> <i32 9, i32 65>, i32 -1, i32 0)
  %ab = fadd <4 x float> %a, %b
  %abc = fadd <4 x float> %ab, %c
  %r = extractelement <4 x float> %abc, i32 0
  call void @result(float %r)
  ret void
}

declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v3i32(i8*, <3 x i32>, i32, <2 x i32>, i32, i32)
declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v3i32.i32(i32, i32, i32, <2 x i32>, i32, <3 x i32>, i32)
!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 0, i32 4}
