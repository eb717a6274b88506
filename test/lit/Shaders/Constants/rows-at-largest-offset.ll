; The preamble copies rows with offsets of up to 4095 bytes. The rows from %p + 4036 on
; need two copies, of which the second one would begin at 4100.
; dst[i] = the sum of src[N] for N = 84, 88, 92, 96, 100 and 101, with %p = src - 3700.
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 561
; CHECK-NEXT: dst[1] = 561

define void @main() {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %before = sub i32 %s, 3700
  %p = inttoptr i32 %before to i32 addrspace(1)*
  ; Operands: address, offset, start, size.
  %r0 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 4036, i32 0, i32 16)
  %r1 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 4052, i32 0, i32 16)
  %r2 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 4068, i32 0, i32 16)
  %r3 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 4084, i32 0, i32 16)
  %r4 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 4092, i32 0, i32 16)
  %r5 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 4100, i32 0, i32 16)
  %x0 = extractelement <4 x float> %r0, i32 0
  %x1 = extractelement <4 x float> %r1, i32 0
  %x2 = extractelement <4 x float> %r2, i32 0
  %x3 = extractelement <4 x float> %r3, i32 0
  %x4 = extractelement <4 x float> %r4, i32 3
  %x5 = extractelement <4 x float> %r5, i32 0
  %a = fadd float %x0, %x1
  %b = fadd float %a, %x2
  %c = fadd float %b, %x3
  %d = fadd float %c, %x4
  %e = fadd float %d, %x5
  call void @result(float %e)
  ret void
}
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
