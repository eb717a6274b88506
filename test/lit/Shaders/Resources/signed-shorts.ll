; Signed 16-bit integers keep their sign in a writable buffer: 3 - src[i].
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 2
; CHECK-NEXT: dst[63] = -60
; CHECK-NEXT: dst[64] = -61
; CHECK-NEXT: dst[127] = -124

; 66: a raw buffer (2) of signed data (64).
define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %n = fptosi float %x to i16
  %neg = sub i16 3, %n
  %w0 = insertelement <1 x i16> undef, i16 %neg, i32 0
  call void @llvm.kgpu.store.uav.i32.v1i16(i32 66, i32 -1, i32 1, i32 %i, <1 x i16> %w0)
  %v = call <1 x i16> @llvm.kgpu.load.uav.v1i16.i32(i32 66, i32 -1, i32 1, i32 %i)
  %r = extractelement <1 x i16> %v, i32 0
  %f = sitofp i16 %r to float
  call void @result(float %f)
  ret void
}
declare void @llvm.kgpu.store.uav.i32.v1i16(i32, i32, i32, i32, <1 x i16>)
declare <1 x i16> @llvm.kgpu.load.uav.v1i16.i32(i32, i32, i32, i32)
