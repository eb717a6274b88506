; Elements of writable buffers at indexes of 8 to 64 bits: at i, then the same element
; by the index of a structure and of an element in it. With 10 and the old value, that
; is 3 i + 10.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s
; RUN: sed "s/i16/i8/g" %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s
; RUN: sed "s/trunc i32 %%i to i16/sext i32 %%i to i64/; s/i16/i64/g" %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s

; CHECK:      dst[0] = 10
; CHECK-NEXT: dst[1] = 13
; CHECK-NEXT: dst[63] = 199

define void @main() {
  %i = call i32 @item()
  %s = trunc i32 %i to i16
  %a = call <1 x float> @llvm.kgpu.load.uav.v1f32.i16(i32 2, i32 -1, i32 0, i16 %s)
  %x = extractelement <1 x float> %a, i32 0
  ; The index of a structure of eight words, and of an element in it.
  %record = lshr i16 %s, 3
  %element = and i16 %s, 7
  %r = insertelement <2 x i16> undef, i16 %record, i32 0
  %re = insertelement <2 x i16> %r, i16 %element, i32 1
  %b = call <1 x float> @llvm.kgpu.load.uav.v1f32.v2i16(i32 4, i32 -1, i32 0, <2 x i16> %re)
  %y = extractelement <1 x float> %b, i32 0
  %xy = fadd float %x, %y
  %ten = fadd float %xy, 10.0
  %new = bitcast float %ten to i32
  %old = call i32 @llvm.kgpu.atomic.op.uav.i16(i32 2, i32 -1, i32 1, i32 5, i16 %s, i32 %new, i32 0, i32 0)
  %new.x = bitcast i32 %old to float
  %more = call <1 x float> @llvm.kgpu.load.uav.v1f32.i16(i32 2, i32 -1, i32 1, i16 %s)
  %m = extractelement <1 x float> %more, i32 0
  %sum = fadd float %new.x, %m
  %word = insertelement <1 x float> undef, float %sum, i32 0
  call void @llvm.kgpu.store.uav.i16.v1f32(i32 2, i32 -1, i32 1, i16 %s, <1 x float> %word)
  ret void
}

declare <1 x float> @llvm.kgpu.load.uav.v1f32.i16(i32, i32, i32, i16)
declare <1 x float> @llvm.kgpu.load.uav.v1f32.v2i16(i32, i32, i32, <2 x i16>)
declare void @llvm.kgpu.store.uav.i16.v1f32(i32, i32, i32, i16, <1 x float>)
declare i32 @llvm.kgpu.atomic.op.uav.i16(i32, i32, i32, i32, i16, i32, i32, i32)
