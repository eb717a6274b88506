; A variable index selects a vector from an array of uniforms, whose elements are their
; indexes: dst[i] = x + 100 y + 10000 z of vector i mod 3.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; CHECK:      dst[0] = 20100
; CHECK-NEXT: dst[1] = 60504
; CHECK-NEXT: dst[63] = 20100
; CHECK-NEXT: dst[64] = 60504

@numbers = external constant [3 x <4 x float>]

define void @main() {
  %i = call i32 @item()
  %n = urem i32 %i, 3
  %v = call <4 x float> @llvm.kgpu.global.fget.reg.v4f32.p0v4f32(<4 x float>* bitcast ([3 x <4 x float>]* @numbers to <4 x float>*), i32 %n, i32 4)
  %x = extractelement <4 x float> %v, i32 0
  %y = extractelement <4 x float> %v, i32 1
  %z = extractelement <4 x float> %v, i32 2
  %y100 = fmul float %y, 100.0
  %z10000 = fmul float %z, 10000.0
  %xy = fadd float %x, %y100
  %sum = fadd float %xy, %z10000
  call void @result(float %sum)
  ret void
}

declare <4 x float> @llvm.kgpu.global.fget.reg.v4f32.p0v4f32(<4 x float>*, i32, i32)

; In constant components 4 to 15.
!kgpu.symbols.const = !{!0}
!0 = !{[3 x <4 x float>]* @numbers, i32 1, i32 12, i64 4503599627370500, i32 8}
