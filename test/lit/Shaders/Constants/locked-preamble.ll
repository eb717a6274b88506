; The scalar unit can neither load from memory nor divide, so a preamble with such code
; waits for the first wave. If the preamble copies constants that shaders share, the
; first wave executes the other code after it, and all other waves use the results.
; shared[5] = 5: dst[i] = i + sqrt(12 * 13) + 100 / 7 + 5.
; RUN: %compute --set=35=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=35=1 --trace %s | FileCheck %s --check-prefix=CODE

; If the driver may start another function, its preamble copies the constants, too. Then
; waves run both preambles.
; RUN: cp %s %t.ll
; RUN: echo 'define void @other() { ret void } !kgpu.substate.list = !{!8, !9} !8 = !{void ()* @main} !9 = !{void ()* @other}' >> %t.ll
; RUN: %compute --set=35=1 %t.ll | FileCheck %s

; CHECK:      dst[0] = 31.49
; CHECK-NEXT: dst[1] = 32.49
; CHECK-NEXT: dst[63] = 94.49
; CHECK-NEXT: dst[64] = 95.49
; CHECK-NEXT: dst[127] = 158.49

; CODE:     shpe
; CODE-NOT: cmps
; CODE:     wavesync
; CODE:     cmps
; CODE:     ldg
; CODE:     wavesync
; CODE:     end
; CODE:     wavesync
; CODE-NOT: ldg
; CODE:     end

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i32 addrspace(1)*
  %v = load i32, i32 addrspace(1)* %sp, align 4, !invariant.load !0
  %w = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %sp, i32 16, i32 28, i32 16)
  %a = extractelement <4 x float> %w, i32 1
  %b = extractelement <4 x float> %w, i32 2
  %ab = fmul float %a, %b
  %root = call float @llvm.sqrt.f32(float %ab)
  %seven = add i32 %v, 7
  %hundred = add i32 %v, 100
  %q = udiv i32 %hundred, %seven
  %qf = uitofp i32 %q to float
  %x = uitofp i32 %i to float
  %y = fadd float %x, %root
  %z = fadd float %y, %qf
  %five = call <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32* @dst, i32 4, i32 4)
  %f = extractelement <4 x float> %five, i32 1
  %sum = fadd float %z, %f
  call void @result(float %sum)
  ret void
}

declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare float @llvm.sqrt.f32(float)
declare <4 x float> @llvm.kgpu.fget.sc.reg.v4f32.p0i32(i32*, i32, i32)
!0 = !{}
