; RUN: kclc-opt -run=kgpu-block-alias-checks %s | FileCheck %s

; Loads move before stores if a comparison shows that they are distinct.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @elements(
; CHECK-COUNT-3: load i32, i32 addrspace(1)* %q{{[0-2]}}
; CHECK:       %overlap = icmp ult i32 %{{.*}}, 15
; CHECK-NEXT:  br i1 %overlap, label %[[OLD:.*]], label %[[NEW:.*]]
; CHECK:       [[NEW]]:
; CHECK-NOT:   load
; CHECK:       br label
; CHECK:       [[OLD]]:
; CHECK:       store
; CHECK:       load
define void @elements(i32 addrspace(1)* %a, i32 addrspace(1)* %b, i32 %i) {
  %q0 = getelementptr i32, i32 addrspace(1)* %b, i32 %i
  %x0 = load i32, i32 addrspace(1)* %q0
  %p0 = getelementptr i32, i32 addrspace(1)* %a, i32 %i
  store i32 %x0, i32 addrspace(1)* %p0
  %i1 = add i32 %i, 1
  %q1 = getelementptr i32, i32 addrspace(1)* %b, i32 %i1
  %x1 = load i32, i32 addrspace(1)* %q1
  %p1 = getelementptr i32, i32 addrspace(1)* %a, i32 %i1
  store i32 %x1, i32 addrspace(1)* %p1
  %i2 = add i32 %i, 2
  %q2 = getelementptr i32, i32 addrspace(1)* %b, i32 %i2
  %x2 = load i32, i32 addrspace(1)* %q2
  %p2 = getelementptr i32, i32 addrspace(1)* %a, i32 %i2
  store i32 %x2, i32 addrspace(1)* %p2
  ret void
}

; Other work-items may store before the fence.
; CHECK-LABEL: @fence(
; CHECK-NOT:   %overlap
; CHECK:       ret void
define void @fence(i32 addrspace(1)* %a, i32 addrspace(1)* %b) {
  store i32 0, i32 addrspace(1)* %a
  fence acquire
  %x = load i32, i32 addrspace(1)* %b
  %q = getelementptr i32, i32 addrspace(1)* %b, i32 1
  %y = load i32, i32 addrspace(1)* %q
  %p = getelementptr i32, i32 addrspace(1)* %a, i32 1
  %z = add i32 %x, %y
  store i32 %z, i32 addrspace(1)* %p
  ret void
}
