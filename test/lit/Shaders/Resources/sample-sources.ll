; Source 1 of a sample is a level of detail, or offsets. Newer chips need no register
; for level 0, for small offsets and for integer levels, so that source 1 can be the
; last coordinate. Otherwise, three moves precede the samples. The picture is the same.
; RUN: run-shader --head=%heads/pixel.ll %S/../Stages/vertex.ll %s > %t.registers
; RUN: run-shader --set=59=1 --head=%heads/pixel.ll %S/../Stages/vertex.ll %s > %t.word
; RUN: diff %t.registers %t.word
; RUN: FileCheck %s < %t.word
; RUN: run-shader --set=59=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %s | FileCheck %s --check-prefix=CODE

; CHECK:      YYYYYYY.
; CHECK-NEXT: YYYYYY..
; CHECK-NEXT: WWWWWW..

; CODE: isaml
; CODE: saml r{{[0-9.xyzw]+}}, r{{[0-9.xyzw]+}}, r
; CODE: sam r{{[0-9.xyzw]+}}, r{{[0-9.xyzw]+}} |
; CODE: saml r{{[0-9.xyzw]+}}, r{{[0-9.xyzw]+}} |

define void @main() {
  %uv = call <2 x float> @coordinates()
  ; 2: a level of detail, as the bits of a float. 512: offsets before it.
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, i32 0)
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v2i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, <2 x i32> <i32 1, i32 0>)
  %c = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32 544, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %uv, <4 x i32> <i32 -1, i32 0, i32 0, i32 0>)
  ; A fetch from an integer level of detail.
  %d = call <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 1, <2 x i32> zeroinitializer, i32 3)
  %ab = fadd <4 x float> %a, %b
  %abc = fadd <4 x float> %ab, %c
  %abcd = fadd <4 x float> %abc, %d
  call void @result(<4 x float> %abcd)
  ret void
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v2i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <2 x i32>)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.v4i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <4 x i32>)
declare <4 x float> @llvm.kgpu.isample.v4f32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
