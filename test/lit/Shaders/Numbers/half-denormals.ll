; Constant folding keeps half denormals on chips that support them: the ceiling of the
; smallest one is 1.
; RUN: run-shader --head=%heads/compute.ll --chip=0x44021400 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --chip=0x44021400 -O=0 %s | FileCheck %s

; CHECK: dst[0] = 1

define void @main() {
  %c = call half @llvm.kgpu.fceil.f16(half 0xH0001)
  %x = fpext half %c to float
  call void @result(float %x)
  ret void
}

declare half @llvm.kgpu.fceil.f16(half)
