; A select between two addresses. With 64-bit pointers, they are computed in 64 bits,
; also without optimisation, though the shader has no 64-bit integers.
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 63
; CHECK-NEXT: dst[64] = 0

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %src = inttoptr i32 %s to i8 addrspace(1)*
  %bytes = shl i32 %i, 2
  %row = getelementptr i8, i8 addrspace(1)* %src, i32 %bytes
  %first = icmp ult i32 %i, 64
  %place = select i1 %first, i8 addrspace(1)* %row, i8 addrspace(1)* %src
  %float = bitcast i8 addrspace(1)* %place to float addrspace(1)*
  %x = load float, float addrspace(1)* %float, align 4
  call void @result(float %x)
  ret void
}
