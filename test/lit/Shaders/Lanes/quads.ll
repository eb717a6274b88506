; Pixels in every second column take the branch. There, they compute a derivative in a
; called function, though the neighbour in x is inactive, and sample a texture. The
; module marks both as hoistable. Red is 3 * 0.28 per pixel, green that of the texel.
; RUN: %pixel %s | FileCheck %s

; A bias, followed by a limit for the level.
; RUN: sed "/fsample/ {s/v2f32.i32/v2f32.v2i32/; s/i32 -1082130432/<2 x i32> <i32 -1082130432, i32 0>/}" %s > %t.ll
; RUN: %pixel %t.ll | FileCheck %s
; RUN: run-shader --assembly --head=%heads/pixel.ll %t.ll | FileCheck %s --check-prefix=CODE
; CODE: samgq

; CHECK:      position[2]
; CHECK-NEXT: 0R0Y0R0.
; CHECK-NEXT: 0R0Y0R..
; CHECK-NEXT: 0R0Y0R..
; CHECK-NEXT: 0R0Y....
; CHECK-NEXT: 0R0.....

define internal float @change(float %value) noinline {
  %step = call float @llvm.kgpu.dsx.f32(float %value), !kngc.might.hoist !3
  ret float %step
}

define void @main() {
entry:
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %column = fmul float %u, 3.625
  %x = fptoui float %column to i32
  %odd = trunc i32 %x to i1
  br i1 %odd, label %inside, label %end

inside:
  %ij.again = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %u.again = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij.again)
  %value = fmul float %u.again, 3.0
  %step = call float @change(float %value)
  %uv0 = insertelement <2 x float> undef, float %u, i32 0
  %uv1 = insertelement <2 x float> %uv0, float %v, i32 1
  ; The last operand: the bits of a bias of -1.
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 1, <2 x float> %uv1, i32 -1082130432), !kngc.might.hoist !3
  %texel.green = extractelement <4 x float> %texel, i32 1
  br label %end

end:
  %red = phi float [ 0.0, %entry ], [ %step, %inside ]
  %green = phi float [ 0.0, %entry ], [ %texel.green, %inside ]
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %red, i32 0, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %green, i32 1, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float 0.0, i32 2, i32 1)
  ret void
}

declare float @llvm.kgpu.dsx.f32(float)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v2i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <2 x i32>)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)

!3 = !{}
