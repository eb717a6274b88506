; Finds the lanes with the same index modulo 5. dst[i] is the mask of those among the
; first eight lanes, plus 1,000 for each one below lane i.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 33
; CHECK-NEXT: dst[1] = 66
; CHECK-NEXT: dst[63] = 6066
; CHECK-NEXT: dst[64] = 33
; CHECK-NEXT: dst[127] = 6066

define void @main() {
  %i = call i32 @item()
  %lane = and i32 %i, 31
  %rest = urem i32 %lane, 5
  ; Waves have 32 or 64 lanes: the halves of 64 lanes have different keys.
  %half = and i32 %i, 32
  %key = add i32 %rest, %half
  %m = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32 %key)
  %m0 = extractelement <4 x i32> %m, i32 0
  %m1 = extractelement <4 x i32> %m, i32 1
  %m2 = extractelement <4 x i32> %m, i32 2
  %m3 = extractelement <4 x i32> %m, i32 3
  %p = call <1 x i32> @llvm.kgpu.subgroup.wavemulti.prefix.v1i32.v1i32(<1 x i32> <i32 1>, i32 %m0, i32 %m1, i32 %m2, i32 %m3, i32 0)
  %below = extractelement <1 x i32> %p, i32 0
  %members = or i32 %m0, %m1
  %first = and i32 %members, 255
  %high = mul i32 %below, 1000
  %sum = add i32 %high, %first
  %result = uitofp i32 %sum to float
  call void @result(float %result)
  ret void
}

declare <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32)
declare <1 x i32> @llvm.kgpu.subgroup.wavemulti.prefix.v1i32.v1i32(<1 x i32>, i32, i32, i32, i32, i32)
