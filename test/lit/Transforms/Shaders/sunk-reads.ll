; Sinks a load with several uses into the only successor that uses it, unless a store is in between.
; RUN: kclc-opt -run=sunk-reads %s | FileCheck %s
target triple = "kgpu"

; CHECK: start:
; CHECK-NEXT: %late = call
; CHECK-NEXT: store
; CHECK-NEXT: br
; CHECK: way:
; CHECK-NEXT: %word = call
define void @f(i1 %c, i32 %i, i32* %p) {
  br label %start
start:
  %late = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 0)
  store i32 %i, i32* %p
  %word = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  br i1 %c, label %way, label %end
way:
  %a = add <1 x i32> %word, %late
  %b = mul <1 x i32> %a, %word
  %s = extractelement <1 x i32> %b, i32 0
  store i32 %s, i32* %p
  br label %end
end:
  ret void
}
declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
