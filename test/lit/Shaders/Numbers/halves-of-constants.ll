; Two constants are converted to halves in one cycle, which the latency before their
; uses has to include.
; RUN: %compute --set=35=0 %s | FileCheck %s
; CHECK: dst[0] = 1.5

@numbers = external constant [3 x <4 x float>]

define void @main() {
  %row = call <4 x float> @llvm.kgpu.global.fget.reg.v4f32.p0v4f32(<4 x float>* bitcast ([3 x <4 x float>]* @numbers to <4 x float>*), i32 0, i32 4)
  %both = shufflevector <4 x float> %row, <4 x float> undef, <2 x i32> <i32 1, i32 2>
  %halves = fptrunc <2 x float> %both to <2 x half>
  %inverse = call <2 x half> @llvm.kgpu.rcp.v2f16(<2 x half> %halves)
  %x = extractelement <2 x half> %inverse, i32 0
  %y = extractelement <2 x half> %inverse, i32 1
  %sum = fadd half %x, %y
  %result = fpext half %sum to float
  call void @result(float %result)
  ret void
}

declare <4 x float> @llvm.kgpu.global.fget.reg.v4f32.p0v4f32(<4 x float>*, i32, i32)
declare <2 x half> @llvm.kgpu.rcp.v2f16(<2 x half>)

!kgpu.symbols.const = !{!0}
!0 = !{[3 x <4 x float>]* @numbers, i32 1, i32 12, i64 4503599627370500, i32 8}
