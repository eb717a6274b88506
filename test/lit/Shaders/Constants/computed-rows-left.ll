; A record for the driver contains the ranges of the constant buffers that a shader
; still reads from memory: here any of 4,096 rows of buffer 0, which are too many for
; registers, and nothing of buffer 1.
; RUN: run-shader --compile --head=%heads/compute.ll --options=-print-after=kgpu-buffer-preload %s 2>&1 | FileCheck %s
; CHECK: !kgpu_cbusagedata = !{[[RECORD:![0-9]+]]}
; CHECK: [[RECORD]] = !{<2 x i32> <i32 1048574, i32 16384>}

define void @main() {
  %i = call i32 @item()
  %j = and i32 %i, 4095
  ; Operands: attributes, no base, slot, row, first and last byte.
  %d = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %j, i32 0, i32 65536)
  %c = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 1, i32 2, i32 0, i32 1024)
  %x = extractelement <4 x float> %d, i32 0
  %y = extractelement <4 x float> %c, i32 1
  %s = fadd float %x, %y
  call void @result(float %s)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)

!kgpu_no_base_pointers = !{}
