; A descriptor base above 7 is encoded in the upper bits of the offset, so only smaller
; offsets are immediates.
; RUN: run-shader --head=%heads/compute.ll --chip=d210v1 --assembly %s | FileCheck %s

; CHECK-DAG: .base9.offset31
; CHECK-DAG: .base9 {{r[0-9]}}
; CHECK-DAG: .base1.offset127

define void @main() {
  %i = call i32 @item()
  %near = add i32 %i, 31
  %far = add i32 %i, 127
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 9, i32 0, i32 %near)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 9, i32 0, i32 %far)
  %c = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 1, i32 0, i32 %far)
  %ab = add <1 x i32> %a, %b
  %abc = add <1 x i32> %ab, %c
  %number = extractelement <1 x i32> %abc, i32 0
  %sum = uitofp i32 %number to float
  call void @result(float %sum)
  ret void
}

declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)

!kgpu.bindless.uav = !{!0}
!0 = !{i32 1}
