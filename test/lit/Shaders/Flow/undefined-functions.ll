; A call to a function that the driver should have linked is an error.
; RUN: not run-shader --head=%heads/compute.ll %s 2>&1 | FileCheck %s
; CHECK: error: Nobody defines the function 'routine'
define void @main() {
  %x = call float @routine()
  call void @result(float %x)
  ret void
}
declare float @routine()
