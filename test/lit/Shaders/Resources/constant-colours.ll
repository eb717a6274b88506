; A pixel shader whose colour is a uniform or a literal needs no instructions: the
; hardware copies a constant register.
; RUN: %pixel %s > %t.plain
; RUN: %pixel --set=80=1 %s > %t.copied
; RUN: diff %t.plain %t.copied
; RUN: sed 's/> %%tint)/> <float 1.0, float 0.0, float 1.0, float 1.0>)/' %s > %t.literal.ll
; RUN: %pixel --set=80=1 %t.literal.ll > %t.literal
; RUN: diff %t.plain %t.literal

; RUN: run-shader --chip=0x07020000 --set=80=1 --trace --head=%heads/pixel.ll %S/../Stages/vertex.ll %t.literal.ll | FileCheck %s
; CHECK:     position[2]
; CHECK-NOT: mov
; CHECK:     end

@tint = external constant <4 x float>

define void @main() {
  %tint = call <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>* @tint, i32 0, i32 4)
  call void @result(<4 x float> %tint)
  ret void
}

declare <4 x float> @llvm.kgpu.global.vec.get.reg.v4f32.p0v4f32(<4 x float>*, i32, i32)

; In constant register 2.
!kgpu.symbols.const = !{!0}
!0 = !{<4 x float>* @tint, i32 1, i32 4, i64 4503599627370504, i32 36}
