; In an irreducible loop, it isn't known which lanes execute together. Nothing in it counts as
; uniform, and the analysis terminates.
; RUN: kclc-opt -run=AtomicCoalesce %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @f(
; CHECK:      b:
; CHECK-NEXT: call i32 @llvm.atomic.load.add
; CHECK-NEXT: br i1 %d, label %a, label %end
define void @f(i32 addrspace(3)* %p, i1 %c, i1 %d) {
  br i1 %c, label %a, label %b
a:
  br i1 %d, label %b, label %end
b:
  call i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)* %p, i32 1)
  br i1 %d, label %a, label %end
end:
  ret void
}

declare i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)*, i32)

!1 = !{i32 64}
!kgpu.workgroup.size = !{!1}
