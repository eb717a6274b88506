; Packs four integers into a word: (i + 200, i - 100, 7, 8), saturated to unsigned and
; to signed bytes. dst[i] is the first unsigned byte, dst[64] the second signed one, and
; dst[127] a sum of differences between bytes.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE

; Each instruction packs two values. The two words have one half in common.
; CODE-COUNT-3: cat.u32
; CODE-NOT:     shlg.b32

; CHECK:      dst[0] = 200
; CHECK-NEXT: dst[1] = 201
; CHECK-NEXT: dst[63] = 255
; CHECK-NEXT: dst[64] = -36
; CHECK-NEXT: dst[127] = 281

define void @main() {
  %i = call i32 @item()
  %x = add i32 %i, 200
  %y = add i32 %i, -100
  %unsigned = call i32 @llvm.kgpu.pack.v4i32.to.i32(i8 1, i32 %x, i32 %y, i32 7, i32 8)
  %signed = call i32 @llvm.kgpu.pack.v4i32.to.i32(i8 2, i32 %x, i32 %y, i32 7, i32 8)
  %bytes = call <4 x i32> @llvm.kgpu.unpack.i32.to.v4i32(i8 0, i32 %unsigned)
  %first = extractelement <4 x i32> %bytes, i32 0
  %more = call <4 x i32> @llvm.kgpu.unpack.i32.to.v4i32(i8 1, i32 %signed)
  %second = extractelement <4 x i32> %more, i32 1
  ; |255 - 0| + |27 - 24| + |7 - 0| + |8 - 24|
  %sum = call i32 @llvm.kgpu.msad(i32 %unsigned, i32 402659328, i32 0)
  %last = and i32 %sum, 1023
  %is64 = icmp eq i32 %i, 64
  %is127 = icmp eq i32 %i, 127
  %a = select i1 %is64, i32 %second, i32 %first
  %b = select i1 %is127, i32 %last, i32 %a
  %result = sitofp i32 %b to float
  call void @result(float %result)
  ret void
}

declare i32 @llvm.kgpu.pack.v4i32.to.i32(i8, i32, i32, i32, i32)
declare <4 x i32> @llvm.kgpu.unpack.i32.to.v4i32(i8, i32)
declare i32 @llvm.kgpu.msad(i32, i32, i32)
