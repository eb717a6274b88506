; The texture as an image, which is read at integer coordinates that depend on its size.
; RUN: %pixel %s | FileCheck %s

; CHECK:      RRGGRRG.
; CHECK-NEXT: RRGGRR..
; CHECK-NEXT: BBxxBB..
; CHECK-NEXT: BBxx....

@image = external constant i8

define void @main() {
  %uv = call <2 x float> @coordinates()
  %size = call <2 x i32> @llvm.kgpu.image.query.v2i32.p0i8(i8* @image, <2 x i32> <i32 6, i32 65>, i32 4, i32 -1, i32 0)
  %factor = uitofp <2 x i32> %size to <2 x float>
  %place = fmul <2 x float> %uv, %factor
  %whole = fptoui <2 x float> %place to <2 x i32>
  %at = and <2 x i32> %whole, <i32 1, i32 1>
  ; Operands: the image, coordinates, sample, kind and access of the image, base and
  ; offset.
  %texel = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 65>, i32 -1, i32 0)
  %alpha = extractelement <4 x float> %texel, i32 3
  %hole = fcmp olt float %alpha, 5.000000e-01
  call void @llvm.kgpu.kill(i1 %hole)
  call void @result(<4 x float> %texel)
  ret void
}

declare <2 x i32> @llvm.kgpu.image.query.v2i32.p0i8(i8*, <2 x i32>, i32, i32, i32)
declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 0, i32 4}
