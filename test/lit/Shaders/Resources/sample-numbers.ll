; Images with several samples per texel: the index of the sample follows the
; coordinates, of which some drivers pass more than the image has.
; RUN: run-shader --assembly --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --assembly --head=%heads/compute.ll -O0 --chip=0x06010000 %s | FileCheck %s

; CHECK:      mov.s32s32 [[X:r[0-9.xyzw]+]], 11;
; CHECK-NEXT: mov.s32s32 {{.*}}, 12;
; CHECK-NEXT: mov.s32s32 {{.*}}, 3;
; CHECK:      isamm {{.*}}, [[X]],

@image = external constant i8

define void @main() {
  %texel = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v4i32(i8* @image, <4 x i32> <i32 11, i32 12, i32 0, i32 0>, i32 3, <2 x i32> <i32 8, i32 65>, i32 -1, i32 0)
  %x = extractelement <4 x float> %texel, i32 0
  call void @result(float %x)
  ret void
}

declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v4i32(i8*, <4 x i32>, i32, <2 x i32>, i32, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 0, i32 4}
