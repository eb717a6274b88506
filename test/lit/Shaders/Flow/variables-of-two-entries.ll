; The driver may start either function. Each has its own copy of the private variables,
; including those that it only reaches through pointers in other variables. This runs
; @main first, then @other.
; RUN: %compute %s | FileCheck %s --check-prefix=MAIN
; RUN: sed 's/@main/@first/; s/@other/@main/' %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s --check-prefix=OTHER

; MAIN:       dst[0] = 6
; MAIN-NEXT:  dst[1] = 7
; OTHER:      dst[0] = 10
; OTHER-NEXT: dst[1] = 11

@own = internal global float 1.0
@place = internal global float* @own
@way = internal global float** @place

define internal float @add(float %x) noinline {
  %before = load float, float* @own
  %after = fadd float %before, %x
  store float %after, float* @own
  ret float %after
}

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = call float @add(float %x)
  %z = fadd float %y, 5.0
  call void @result(float %z)
  ret void
}

define void @other() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = call float @add(float %x)
  %by = load float**, float*** @way
  %at = load float*, float** %by
  %same = load float, float* %at
  %z = fadd float %same, 9.0
  call void @result(float %z)
  ret void
}

!kgpu.substate.list = !{!0, !1}
!0 = !{void ()* @main}
!1 = !{void ()* @other}
