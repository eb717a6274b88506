; Word 4 of a buffer is the length of the list in it. Word 200 doesn't exist, and no
; preamble may read it before the shader has checked the length: dst[i] = 4.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 4
; CHECK-NEXT: dst[1] = 4

define void @main() {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %p = inttoptr i32 %s to i32 addrspace(1)*
  ; Operands: address, offset, start, size.
  %word = call <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)* %p, i32 16, i32 0, i32 4)
  %count = extractelement <1 x float> %word, i32 0
  %long = fcmp ogt float %count, 200.0
  br i1 %long, label %there, label %end
there:
  %row = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 800, i32 0, i32 16)
  %x = extractelement <4 x float> %row, i32 0
  br label %end
end:
  %y = phi float [ %x, %there ], [ %count, %0 ]
  call void @result(float %y)
  ret void
}
declare <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
