; The error names the type that the GPU lacks.
; RUN: not run-shader --head=%heads/compute.ll %s 2>&1 | FileCheck %s
; CHECK: error: The GPU has no values of type 'fp128'

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to fp128
  %xx = fmul fp128 %x, %x
  %y = fptrunc fp128 %xx to float
  call void @result(float %y)
  ret void
}
