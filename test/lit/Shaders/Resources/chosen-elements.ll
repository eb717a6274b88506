; A variable index n selects one of four elements of a sampled buffer: from a single
; sample, from samples of four adjacent elements, and from samples of four distant ones.
; Only the selected element is read.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --options=-robv-disable %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; dst[i] = 8 + n + 100 * (i + n) + 20 + 11 * n, with n = i modulo 4.
; CHECK:      dst[0] = 28
; CHECK-NEXT: dst[1] = 240
; CHECK-NEXT: dst[63] = 6664

; CODE-COUNT-3: isam r{{[0-9]+}}.{{.}}, {{[^:]*:=[0-9a-f]+$}}
; CODE-NOT: isam
; CODE: end

define void @main() {
  %item = call i32 @item()
  %i = and i32 %item, 63
  %n = and i32 %i, 3
  %whole = call <4 x float> @list(i32 8)
  %a = extractelement <4 x float> %whole, i32 %n
  %i1 = add i32 %i, 1
  %i2 = add i32 %i, 2
  %i3 = add i32 %i, 3
  %near = call <4 x float> @four(i32 %i, i32 %i1, i32 %i2, i32 %i3)
  %b = extractelement <4 x float> %near, i32 %n
  %far = call <4 x float> @four(i32 20, i32 31, i32 42, i32 53)
  %c = extractelement <4 x float> %far, i32 %n
  %b100 = fmul float %b, 100.0
  %ab = fadd float %a, %b100
  %sum = fadd float %ab, %c
  call void @result(float %sum)
  ret void
}

define internal <4 x float> @list(i32 %i) alwaysinline {
  %x = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32 20, i32 -1, i32 -1, <2 x i32> <i32 1, i32 0>, i32 0, i32 %i, i32 0)
  ret <4 x float> %x
}

define internal <4 x float> @four(i32 %a, i32 %b, i32 %c, i32 %d) alwaysinline {
  %a4 = call <4 x float> @list(i32 %a)
  %b4 = call <4 x float> @list(i32 %b)
  %c4 = call <4 x float> @list(i32 %c)
  %d4 = call <4 x float> @list(i32 %d)
  %a0 = extractelement <4 x float> %a4, i32 0
  %b0 = extractelement <4 x float> %b4, i32 0
  %c0 = extractelement <4 x float> %c4, i32 0
  %d0 = extractelement <4 x float> %d4, i32 0
  %1 = insertelement <4 x float> undef, float %a0, i32 0
  %2 = insertelement <4 x float> %1, float %b0, i32 1
  %3 = insertelement <4 x float> %2, float %c0, i32 2
  %4 = insertelement <4 x float> %3, float %d0, i32 3
  ret <4 x float> %4
}

declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.i32.i32(i32, i32, i32, <2 x i32>, i32, i32, i32)
