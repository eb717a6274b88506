; Votes whose results are used as integers, or by a branch in another block. A
; work-group has to be a single wave.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader -O0 --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 3
; CHECK-NEXT: dst[64] = 4
; CHECK-NEXT: dst[127] = 16

define void @main() {
  %i = call i32 @item()
  ; In the first group, all are below 64 and one is 63; in the second, none are either.
  %below = icmp ult i32 %i, 64
  %below.w = zext i1 %below to i32
  %is63 = icmp eq i32 %i, 63
  %is63.w = zext i1 %is63 to i32
  %all = call i1 @llvm.kgpu.ball(i32 %below.w)
  %any = call i1 @llvm.kgpu.bany(i32 %is63.w)
  %none = xor i1 %any, true
  %all.w = zext i1 %all to i32
  %any.w = zext i1 %any to i32
  %a = shl i32 %all.w, 1
  %sum = or i32 %a, %any.w
  br i1 %none, label %second, label %join

second:
  %odd = and i32 %i, 1
  %late = call i1 @llvm.kgpu.ball(i32 %odd)
  %is.odd = icmp ne i32 %odd, 0
  br i1 %is.odd, label %odds, label %join

odds:
  br i1 %late, label %join, label %mixed

mixed:
  br label %join

join:
  %more = phi i32 [ 0, %0 ], [ 4, %second ], [ 8, %odds ], [ 16, %mixed ]
  %r = add i32 %sum, %more
  %f = uitofp i32 %r to float
  call void @result(float %f)
  ret void
}

declare i1 @llvm.kgpu.ball(i32)
declare i1 @llvm.kgpu.bany(i32)
