; Reads a constant buffer and read-only memory at variable indexes:
; dst[i] = i % 16 + scale * (i % 16 + 8).
; RUN: %compute %s | FileCheck %s

; The driver copies the buffer to constant registers, which support relative addressing.
; They follow c6, which contains the number of work-groups.
; RUN: cat %s > %t.ll
; RUN: echo "!kgpu_no_base_pointers = !{}" >> %t.ll
; RUN: run-shader --head=%heads/compute.ll %t.ll | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %t.ll | FileCheck %s --check-prefix=CODE
; CODE-NOT: ldc
; CODE:     c<a0 + 32>

; If the driver can't find the buffer, the preamble can copy it. Option 47 enables that.
; RUN: %compute --set=47=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=47=1 --trace %s | FileCheck %s --check-prefix=COPY
; COPY: ldc.k
; COPY: c<a0 + 32>
; Option 22 disables it.
; RUN: run-shader --head=%heads/compute.ll --set=47=1 --set=22=0 --trace %s | FileCheck %s --check-prefix=KEEP
; KEEP-NOT: ldc.k
; KEEP:     ldc.u32

; CHECK:      dst[0] = 24
; CHECK-NEXT: dst[1] = 28
; CHECK-NEXT: dst[63] = 84
; CHECK-NEXT: dst[64] = 24
; CHECK-NEXT: dst[127] = 84

define void @main() {
  %i = call i32 @item()
  %sb = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)

  ; Any of the first 16 elements of constant buffer 0, which is also src.
  %j = and i32 %i, 15
  %xv = call <1 x float> @llvm.kgpu.scalar.ldc.v1f32(i32 0, i32 -1, i32 0, i32 %j, i32 0, i32 64)
  %x = extractelement <1 x float> %xv, i32 0

  ; Element j + 8 of src. Operands: address, offset, start, size.
  %a = inttoptr i32 %sb to i32 addrspace(1)*
  %distance = shl i32 %j, 2
  %yv = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %a, i32 %distance, i32 28, i32 128)
  %y = extractelement <4 x float> %yv, i32 1
  %ys = fmul float %y, %k
  %r = fadd float %x, %ys

  call void @result(float %r)
  ret void
}

declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
declare <1 x float> @llvm.kgpu.scalar.ldc.v1f32(i32, i32, i32, i32, i32, i32)
