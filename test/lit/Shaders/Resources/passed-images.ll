; A function with an image and a uniform as parameters is inlined: neither has an address.
; RUN: run-shader --assembly --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --assembly -O0 --head=%heads/compute.ll %s | FileCheck %s

; CHECK: ldib{{.*}}, 5;
; CHECK: ldib{{.*}}, 6;

@first = external constant i8
@second = external constant i8

define internal float @scaled(i8* %image, float* %factor, i32 %x) noinline {
  %at = insertelement <2 x i32> zeroinitializer, i32 %x, i32 0
  %texel = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* %image, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %red = extractelement <4 x float> %texel, i32 0
  %f = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* %factor, i32 0, i32 1)
  %product = fmul float %red, %f
  ret float %product
}

define void @main() {
  %i = call i32 @item()
  %a = call float @scaled(i8* @first, float* @scale, i32 %i)
  %b = call float @scaled(i8* @second, float* @scale, i32 %i)
  %sum = fadd float %a, %b
  call void @result(float %sum)
  ret void
}

declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)

!kgpu.symbols.const = !{!0, !1}
!0 = !{i8* @first, i32 15, i32 4, i64 5, i32 4}
!1 = !{i8* @second, i32 15, i32 4, i64 6, i32 4}
