; Code that only depends on uniforms and on read-only memory is executed once, in the
; preamble: dst[i] = i + sqrt(12 * 13).
; RUN: %compute %s | FileCheck %s
; With few registers, no other code may precede the preamble, either.
; RUN: %compute --registers=8 %s | FileCheck %s
; Nor may idle cycles, of which this option inserts many.
; RUN: %compute --set=17=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; It doesn't matter how many registers the driver initialises, since the preamble writes
; these.
; RUN: cat %s > %t.ll
; RUN: echo "!kgpu.hlsq.preload.constant.limit = !{!0}" >> %t.ll
; RUN: echo "!0 = !{i32 7}" >> %t.ll
; RUN: run-shader --head=%heads/compute.ll --trace %t.ll | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 12.49
; CHECK-NEXT: dst[1] = 13.49
; CHECK-NEXT: dst[63] = 75.49
; CHECK-NEXT: dst[64] = 76.49
; CHECK-NEXT: dst[127] = 139.49

; CODE:     shps
; CODE:     sqrt
; CODE:     shpe
; CODE-NOT: {{ldg|sqrt}}
; CODE:     end

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i32 addrspace(1)*
  %v = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 16, i32 28, i32 16)
  %a = extractelement <4 x float> %v, i32 1
  %b = extractelement <4 x float> %v, i32 2
  %ab = fmul float %a, %b
  %root = call float @llvm.sqrt.f32(float %ab)
  %x = uitofp i32 %i to float
  %y = fadd float %x, %root
  call void @result(float %y)
  ret void
}

declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare float @llvm.sqrt.f32(float)
