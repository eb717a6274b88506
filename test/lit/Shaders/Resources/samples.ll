; Three kinds of samples, which return the same: the colours are the sum of three
; texels, divided by four.
; RUN: %pixel %s | FileCheck %s

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: BBWWBB..
; CHECK-NEXT: BBWW....
; CHECK-NEXT: RRG.....

define void @main() {
entry:
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  ; Operands: interpolated (0: flat), slot (4 * location + component), unused,
  ; barycentric coordinates.
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %uv0 = insertelement <2 x float> undef, float %u, i32 0
  %uv1 = insertelement <2 x float> %uv0, float %v, i32 1
  ; Operands: attributes (two dimensions), no bindless bases, texture and sampler slot.
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv1, i32 0)
  ; 2: a level of detail, as the bits of a float, in the last operand.
  %level = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv1, i32 0)
  ; 3: gradients after the coordinates, which need four components for that.
  %wide = shufflevector <2 x float> %uv1, <2 x float> zeroinitializer, <8 x i32> <i32 0, i32 1, i32 2, i32 2, i32 2, i32 2, i32 2, i32 2>
  %gradient = call <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 3, <8 x float> %wide, i32 0)
  %two = fadd <4 x float> %texel, %level
  %three = fadd <4 x float> %two, %gradient
  %mean = fmul <4 x float> %three, <float 0.25, float 0.25, float 0.25, float 0.25>
  ; A half value from the first vertex, 0.
  %flat = call half @llvm.kgpu.interp.f16(i32 0, i32 4, i32 0, <2 x float> %ij)
  %flat.wide = fpext half %flat to float
  %x = extractelement <4 x float> %mean, i32 0
  %red = fadd float %x, %flat.wide
  %result = insertelement <4 x float> %mean, float %red, i32 0
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @color, <4 x float> %result, i32 0, i32 4)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32, i32, i32, <2 x i32>, i32, <8 x float>, i32)
declare half @llvm.kgpu.interp.f16(i32, i32, i32, <2 x float>)
