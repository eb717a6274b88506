; Barriers that shaders need for memory in which other lanes may write, although the pointers are
; private: variables that represent images, and addresses in local memory.
; RUN: run-shader --assembly --head=%S/../../Shaders/Inputs/compute.ll %s | FileCheck %s

; CHECK: stib
; CHECK: bar;
; CHECK: ldib
; CHECK: stlw
; CHECK: bar;
; CHECK: ldlw

@image = external constant i8

define void @main() {
  %i = call i32 @item()
  %x = sitofp i32 %i to float
  %texel = insertelement <4 x float> zeroinitializer, float %x, i32 0
  %at = insertelement <2 x i32> zeroinitializer, i32 %i, i32 0
  call void @llvm.kgpu.image.store.p0i8.v2i32.v4f32(i8* @image, <2 x i32> %at, i32 0, <4 x float> %texel, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  call void @llvm.kstr.barrier(i32 2)
  %other = xor <2 x i32> %at, <i32 63, i32 0>
  %read = call <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8* @image, <2 x i32> %other, i32 0, <2 x i32> <i32 6, i32 129>, i32 -1, i32 0)
  %y = extractelement <4 x float> %read, i32 0

  %local = shl i32 %i, 2
  %p = inttoptr i32 %local to float*
  call void @llvm.kgpu.fstlw.p0f32.f32(float* %p, float %y)
  call void @llvm.kstr.barrier(i32 1)
  %other.local = xor i32 %local, 252
  %q = inttoptr i32 %other.local to i32*
  %z = call float @llvm.kgpu.fldlw.f32(i32* %q, i32 0)
  call void @result(float %z)
  ret void
}

declare void @llvm.kstr.barrier(i32)
declare <4 x float> @llvm.kgpu.image.load.v4f32.p0i8.v2i32(i8*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare void @llvm.kgpu.image.store.p0i8.v2i32.v4f32(i8*, <2 x i32>, i32, <4 x float>, <2 x i32>, i32, i32)
declare void @llvm.kgpu.fstlw.p0f32.f32(float*, float)
declare float @llvm.kgpu.fldlw.f32(i32*, i32)

!kgpu.symbols.const = !{!0}
!0 = !{i8* @image, i32 15, i32 4, i64 0, i32 4}
