; Ranges of different sizes, from read-only memory and from constants that shaders
; share.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; CHECK:      dst[0] = 49
; CHECK-NEXT: dst[1] = 49

define void @main() {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i32 addrspace(1)*
  %v0 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 0, i32 0, i32 16)
  %v1 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 64, i32 0, i32 16)
  %v2 = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 80, i32 0, i32 16)
  %s0 = call <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32* @dst, i32 0, i32 4)
  %s1 = call <2 x float> @llvm.kgpu.fget.sc.reg.v2f32.p0i32(i32* @dst, i32 8, i32 2)
  %a = extractelement <4 x float> %v0, i32 1
  %b = extractelement <4 x float> %v1, i32 1
  %c = extractelement <4 x float> %v2, i32 1
  %d = extractelement <4 x float> %s0, i32 1
  %e = extractelement <2 x float> %s1, i32 1
  %ab = fadd float %a, %b
  %abc = fadd float %ab, %c
  %abcd = fadd float %abc, %d
  %sum = fadd float %abcd, %e
  call void @result(float %sum)
  ret void
}
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32*, i32, i32)
declare <2 x float> @llvm.kgpu.fget.sc.reg.v2f32.p0i32(i32*, i32, i32)
