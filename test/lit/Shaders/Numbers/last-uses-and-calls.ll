; No read of the local ID is marked as its last use: functions may read it, too, and may
; be called again.
; RUN: run-shader --chip=0x07020000 --set=109=1 --head=%heads/compute.ll --assembly %s | FileCheck %s

; CHECK-NOT: (last)r0.x
; CHECK:     call
; CHECK-NOT: (last)r0.x

define internal float @own(float %x) noinline {
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %f = uitofp i32 %l to float
  %s = fmul float %f, %x
  ret float %s
}
define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = call float @own(float %x)
  call void @result(float %y)
  ret void
}
