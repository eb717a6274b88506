; A loop contains a ballot, of which only the first two words are used, and an exclusive
; scan for the minimum. The identity of the scan is in a half register, which may share
; its storage with one of the unused words: dst[i] = 4 * (i ? 0 : 65535).
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t.head
; RUN: run-shader --head=%t.head %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 --head=%t.head %s | FileCheck %s

; CHECK:      dst[0] = 262140
; CHECK-NEXT: dst[1] = 0

define void @main() {
  %scale = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %last = fptoui float %scale to i32
  br label %loop

loop:
  %n = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi i32 [ 0, %0 ], [ %more, %loop ]
  %lanes = call <4 x i32> @llvm.kgpu.subgroup.ballot(i1 true)
  %first = extractelement <4 x i32> %lanes, i32 0
  %second = extractelement <4 x i32> %lanes, i32 1
  %least = call i16 @llvm.kgpu.subgroup.exclusive.int.i16(i32 3, i16 -1, i16 0)
  %wide = zext i16 %least to i32
  %with = add i32 %sum, %wide
  ; This is 0, since all lanes are active.
  %all = and i32 %first, %second
  %none = add i32 %all, 1
  %more = add i32 %with, %none
  %next = add i32 %n, 1
  %isLast = icmp eq i32 %n, %last
  br i1 %isLast, label %end, label %loop

end:
  %x = uitofp i32 %more to float
  call void @result(float %x)
  ret void
}

declare <4 x i32> @llvm.kgpu.subgroup.ballot(i1)
declare i16 @llvm.kgpu.subgroup.exclusive.int.i16(i32, i16, i16)
