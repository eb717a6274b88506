; Removes functions that are uncalled after inlining, with their callees. Unused variables remain,
; since the hardware may read them, and so do functions that it starts.
; RUN: kclc-opt -run=kgpu-uncalled-functions %s | FileCheck %s
; CHECK:     @declared
; CHECK-NOT: @left
; CHECK:     define internal void @started(
; CHECK-NOT: @left
; CHECK:     define void @main(
; CHECK-NOT: @left
target triple = "kgpu"
@declared = external constant i32
define internal i32 @left_alone(i32 %x) {
  %y = call i32 @left_below(i32 %x)
  ret i32 %y
}
define internal void @started() {
  ret void
}
define internal i32 @left_below(i32 %x) {
  ret i32 %x
}
define void @main() {
  ret void
}
!kgpu.substate.list = !{!0}
!0 = !{void ()* @started}
