; Each work-item selects the address of one of two buffers, so no preamble can copy
; their contents. Both contain their indexes: dst[i] = 7 + i
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 7
; CHECK-NEXT: dst[1] = 8
; CHECK-NEXT: dst[63] = 70

; The addresses of src and dst.
@buffers = external constant <2 x i32>

define void @main() {
  %i = call i32 @item()
  %odd = and i32 %i, 1
  %place = call i32 @llvm.kgpu.get.offset(i32 %odd, i32 0)
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>* @buffers, i32 %place, i32 1)
  %p = inttoptr i32 %s to i32 addrspace(1)*
  %row = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 16, i32 0, i32 16)
  %seven = extractelement <4 x float> %row, i32 3
  %x = call float @source(i32 %i)
  %y = fadd float %seven, %x
  call void @result(float %y)
  ret void
}

declare i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>*, i32, i32)
declare i32 @llvm.kgpu.get.offset(i32, i32)
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)

!kgpu.symbols.const = !{!0}
!0 = !{<2 x i32>* @buffers, i32 1, i32 2, i64 4503599627370496, i32 22}
