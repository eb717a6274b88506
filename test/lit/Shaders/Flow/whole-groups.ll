; A work-group of 1,024 with a barrier limits the registers on the oldest chips to fewer
; than called functions need, but no function calls @main. dst[i] = i ^ 1.
; RUN: sed "s/i32 64, i32 1, i32 1/i32 1024, i32 1, i32 1/" %heads/compute.ll > %t
; RUN: run-shader --every-generation --head=%t %s | FileCheck %s

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 0
; CHECK-NEXT: dst[63] = 62

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 1024, i32 1, i32 1)
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr [1024 x i32], [1024 x i32] addrspace(3)* @m, i32 0, i32 %l
  store i32 %l, i32 addrspace(3)* %p
  call void @llvm.kstr.barrier(i32 1)
  %o = xor i32 %l, 1
  %q = getelementptr [1024 x i32], [1024 x i32] addrspace(3)* @m, i32 0, i32 %o
  %v = load i32, i32 addrspace(3)* %q
  %f = uitofp i32 %v to float
  call void @result(float %f)
  ret void
}
@m = internal addrspace(3) global [1024 x i32] undef
declare void @llvm.kstr.barrier(i32)
