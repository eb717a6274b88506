; The global ID, size and offset of a work-item in a compute shader, also for a
; dimension that isn't constant.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 128
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 1
; CHECK-NEXT: dst[64] = 4224
; CHECK-NEXT: dst[127] = 1

define void @main() {
  %i = call i32 @item()
  %bit = and i32 %i, 1
  %id = call i32 @llvm.opencl.get.global.id(i32 %bit)
  %size = call i32 @llvm.opencl.get.global.size(i32 %bit)
  %offset = call i32 @llvm.opencl.get.global.offset(i32 %bit)
  %high = shl i32 %id, 6
  %sum = add i32 %high, %size
  %r = add i32 %sum, %offset
  %f = uitofp i32 %r to float
  call void @result(float %f)
  ret void
}

declare i32 @llvm.opencl.get.global.id(i32)
declare i32 @llvm.opencl.get.global.size(i32)
declare i32 @llvm.opencl.get.global.offset(i32)
