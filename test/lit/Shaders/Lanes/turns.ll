; Lanes with the same key leave the loop together, and count themselves before that: 16
; of 64 for each of four keys. After the loop, all lanes are active.
; dst[i] = 16 + 100 * 64
; RUN: %compute "--options=-verify-ir -verify-machineinstrs" %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; The same with a variable as the exit condition instead of a branch out of the loop.
; RUN: sed "s/label %%end ; or next/label %%next/" %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s
; RUN: %compute -O0 %t.ll | FileCheck %s

; CHECK:      dst[0] = 6416
; CHECK-NEXT: dst[1] = 6416
; CHECK:      dst[63] = 6416

define void @main() {
  %i = call i32 @item()
  %k = and i32 %i, 3
  %left = alloca i1
  %count = alloca i32
  store i1 false, i1* %left
  br label %turn

turn:
  %key = call i32 @llvm.kgpu.sub.group.broadcast.first.int.i32(i32 %k)
  %same = icmp eq i32 %key, %k
  br i1 %same, label %found, label %next

found:
  %n = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 1)
  store i32 %n, i32* %count
  store i1 true, i1* %left
  br label %end ; or next

next:
  %leaves = load i1, i1* %left
  br i1 %leaves, label %end, label %turn

end:
  %all = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 100)
  %counted = load i32, i32* %count
  %sum = add i32 %counted, %all
  %result = uitofp i32 %sum to float
  call void @result(float %result)
  ret void
}

declare i32 @llvm.kgpu.sub.group.broadcast.first.int.i32(i32)
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
