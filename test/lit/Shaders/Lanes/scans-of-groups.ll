; Scans over the groups of a match. Instead of the mask, they can compare the keys, but not
; floats, which may be equal with different bits, nor after a loop: there, lanes have masks
; of different iterations. dst[i] is the number of lanes below lane i that have the same
; 64-bit key, plus 100 for each with an equal float, and 10,000 for each that has left the
; loop in the same iteration.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 100
; CHECK-NEXT: dst[63] = 316331
; CHECK-NEXT: dst[64] = 0
; CHECK-NEXT: dst[127] = 316331

define void @main() {
entry:
  %i = call i32 @item()
  %odd = and i32 %i, 1
  %wide = zext i32 %odd to i64
  %key = shl i64 %wide, 32
  %mask = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i64(i64 %key)
  %a = call i32 @scan(<4 x i32> %mask)
  ; 0.0 and -0.0
  %sign = shl i32 %odd, 31
  %zero = bitcast i32 %sign to float
  %zeros = call <4 x i32> @llvm.kgpu.subgroup.wavematch.float.f32(float %zero)
  %b = call i32 @scan(<4 x i32> %zeros)
  %group = lshr i32 %i, 6
  br label %loop

loop:
  %n = phi i32 [ 0, %entry ], [ %next, %loop ]
  %left = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32 %group)
  %next = add i32 %n, 1
  %leaves = icmp eq i32 %n, %odd
  br i1 %leaves, label %end, label %loop

end:
  %c = call i32 @scan(<4 x i32> %left)
  %b100 = mul i32 %b, 100
  %c10000 = mul i32 %c, 10000
  %ab = add i32 %a, %b100
  %abc = add i32 %ab, %c10000
  %x = uitofp i32 %abc to float
  call void @result(float %x)
  ret void
}

; The number of lanes below the current one with the same mask.
define internal i32 @scan(<4 x i32> %mask) alwaysinline {
  %m0 = extractelement <4 x i32> %mask, i32 0
  %m1 = extractelement <4 x i32> %mask, i32 1
  %m2 = extractelement <4 x i32> %mask, i32 2
  %m3 = extractelement <4 x i32> %mask, i32 3
  %sum = call <1 x i32> @llvm.kgpu.subgroup.wavemulti.prefix.v1i32.v1i32(<1 x i32> <i32 1>, i32 %m0, i32 %m1, i32 %m2, i32 %m3, i32 0)
  %x = extractelement <1 x i32> %sum, i32 0
  ret i32 %x
}

declare <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32)
declare <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i64(i64)
declare <4 x i32> @llvm.kgpu.subgroup.wavematch.float.f32(float)
declare <1 x i32> @llvm.kgpu.subgroup.wavemulti.prefix.v1i32.v1i32(<1 x i32>, i32, i32, i32, i32, i32)
