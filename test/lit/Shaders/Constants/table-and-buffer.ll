; A table that is too large for constant registers, in a shader that also reads the
; first constant buffer. Neither may overwrite or replace the other, also if constant
; registers contain the rows that the shader reads from the buffer.
; dst[i] = 7 * i + 3 + 1000 * src[5].
; RUN: cp %heads/compute.ll %t.head.ll
; RUN: python3 -c "print('@table = addrspace(2) constant [1200 x i32] [' + ', '.join('i32 ' + str(7 * k + 3) for k in range(1200)) + ']')" >> %t.head.ll
; RUN: run-shader --every-generation --head=%t.head.ll %s | FileCheck %s
; RUN: run-shader --every-generation --head=%t.head.ll --set=47=1 %s | FileCheck %s
; RUN: cat %s > %t.ll
; RUN: echo "!kgpu_no_base_pointers = !{}" >> %t.ll
; RUN: run-shader --every-generation --head=%t.head.ll %t.ll | FileCheck %s

; CHECK:      dst[0] = 5003
; CHECK-NEXT: dst[1] = 5010
; CHECK-NEXT: dst[63] = 5444
; CHECK-NEXT: dst[64] = 5451
; CHECK-NEXT: dst[127] = 5892

define void @main() {
  %i = call i32 @item()
  %element = getelementptr [1200 x i32], [1200 x i32] addrspace(2)* @table, i32 0, i32 %i
  %x = load i32, i32 addrspace(2)* %element, align 4
  %y = uitofp i32 %x to float
  ; Operands: attributes, no base, buffer 0, row 1, no range.
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 1, i32 0, i32 0)
  %five = extractelement <4 x float> %row, i32 1
  %more = fmul float %five, 1000.0
  %sum = fadd float %y, %more
  call void @result(float %sum)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
