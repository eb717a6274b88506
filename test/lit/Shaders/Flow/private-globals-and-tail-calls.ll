; Drivers' optimisers mark calls as tail calls if the callee doesn't access allocas of
; its caller. A private global variable only becomes one later.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 7
; CHECK-NEXT: dst[1] = 8

@state = internal global i32 4096

define internal void @advance(i32* %p) noinline {
  %old = load i32, i32* %p
  %new = add i32 %old, 7
  store i32 %new, i32* %p
  ret void
}

define void @main() {
  %i = call i32 @item()
  store i32 %i, i32* @state
  tail call void @advance(i32* @state)
  %n = load i32, i32* @state
  %f = uitofp i32 %n to float
  call void @result(float %f)
  ret void
}
