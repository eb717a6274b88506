; The preamble copies full rows of memory, but none that exceeds the end of the buffer,
; which has 512 bytes: dst[i] = 127 + 2 + 126.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE: ldg.k

; CHECK:      dst[0] = 255
; CHECK-NEXT: dst[1] = 255

define void @main() {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %p = inttoptr i32 %s to i32 addrspace(1)*
  ; Operands: address, offset, start, size.
  %last = call <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)* %p, i32 508, i32 0, i32 4)
  %first = call <2 x float> @llvm.kgpu.load.readonly.memory.v2f32.p1i32(i32 addrspace(1)* %p, i32 4, i32 0, i32 8)
  ; A full row at this computed address would exceed the buffer, too.
  %near = add i32 %s, 504
  %n = inttoptr i32 %near to i32 addrspace(1)*
  %computed = call <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)* %n, i32 0, i32 0, i32 4)
  %x = extractelement <1 x float> %last, i32 0
  %y = extractelement <2 x float> %first, i32 1
  %z = extractelement <1 x float> %computed, i32 0
  %xy = fadd float %x, %y
  %xyz = fadd float %xy, %z
  call void @result(float %xyz)
  ret void
}
declare <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare <2 x float> @llvm.kgpu.load.readonly.memory.v2f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
