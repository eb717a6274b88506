; The device's clock is a counter in memory, whose address the driver passes as two
; words. One instruction loads the counter.
; RUN: run-shader --assembly --head=%heads/compute.ll %s | FileCheck %s
; CHECK: mov.s32s32 [[AT:r[0-9.xyzw]+]], 4096;
; CHECK: ldg.u32 {{.*}}, g[[[AT]]], 2;

; RUN: sed '/^!/d' %s > %t.ll
; RUN: not run-shader --assembly --head=%heads/compute.ll %t.ll 2>&1 | FileCheck %s --check-prefix=NOWHERE
; NOWHERE: error: {{.*}}The driver does not say where the device's clock is, in kgpu.device.clock

define void @main() {
  %time = call i64 @llvm.kgpu.read.shader.clock.i64(i32 1)
  %result = uitofp i64 %time to float
  call void @result(float %result)
  ret void
}

declare i64 @llvm.kgpu.read.shader.clock.i64(i32)

!kgpu.device.clock = !{!0}
!0 = !{i32 4096, i32 1}
