; If the driver enables it, the hardware compares values in constant buffers with
; constants before the shader starts.
; RUN: run-shader --head=%heads/compute.ll --trace --set=27=1 --set=34=0 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=27=1 --set=34=0 --chip=0x06010000 %s | FileCheck --check-prefix=RESULTS %s

; CHECK: brac
; RESULTS:      dst[0] = 1
; RESULTS-NEXT: dst[1] = 1

define void @main() {
  %v = call <4 x i32> @llvm.kgpu.ldc.v4i32(i32 0, i32 -1, i32 0, i32 2, i32 0, i32 4096)
  %x = extractelement <4 x i32> %v, i32 1
  %c = icmp slt i32 %x, 2
  br i1 %c, label %small, label %large

small:
  call void @result(float 2.0)
  ret void

large:
  call void @result(float 1.0)
  ret void
}

declare <4 x i32> @llvm.kgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)

