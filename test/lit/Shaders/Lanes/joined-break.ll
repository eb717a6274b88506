; An optimiser has merged the loop's only exit block with the code after the loop. The
; lanes leave the loop in turns, but the sum after it is that of all lanes: 0 + ... + 63
; in the first group.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 2016
; CHECK:      dst[63] = 2016

define void @main() {
  %i = call i32 @item()
  %k = and i32 %i, 3
  br label %turn

turn:
  %key = call i32 @llvm.kgpu.sub.group.broadcast.first.int.i32(i32 %k)
  %same = icmp eq i32 %key, %k
  br i1 %same, label %found, label %next

found:
  %x = call float @source(i32 %i)
  %sum = call float @llvm.kgpu.subgroup.reduce.float.f32(i32 0, float 0.0, float %x)
  call void @result(float %sum)
  ret void

next:
  br label %turn
}

declare i32 @llvm.kgpu.sub.group.broadcast.first.int.i32(i32)
declare float @llvm.kgpu.subgroup.reduce.float.f32(i32, float, float)
