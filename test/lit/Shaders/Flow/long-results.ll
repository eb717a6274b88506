; A function returns more members than there are registers for return values:
; dst[i] = i + 1.
; RUN: %compute -O0 %s | FileCheck %s
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 2
; CHECK:      dst[127] = 128

define internal [33 x i32] @next([33 x i32] %v) noinline {
  %last = extractvalue [33 x i32] %v, 32
  %more = add i32 %last, 1
  %w = insertvalue [33 x i32] %v, i32 %more, 32
  ret [33 x i32] %w
}

define void @main() {
  %i = call i32 @item()
  %v = insertvalue [33 x i32] zeroinitializer, i32 %i, 32
  %w = call [33 x i32] @next([33 x i32] %v)
  %last = extractvalue [33 x i32] %w, 32
  %result = sitofp i32 %last to float
  call void @result(float %result)
  ret void
}
