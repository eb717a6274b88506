; Pixels in every second column are demoted to helpers, which continue: a quad shuffle
; in the other columns reads their value, 1.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel --options=-end-unseen-pixels %s | FileCheck %s

; CHECK:      RxRxRxR.
; CHECK-NEXT: RxRxRx..
define void @main() {
entry:
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %column = fmul float %u, 3.625
  %x = fptoui float %column to i32
  %odd = trunc i32 %x to i1
  br i1 %odd, label %gone, label %end
gone:
  call void @llvm.kgpu.demote.to.helper.invocation()
  br label %end
end:
  %number = phi float [ 1.0, %gone ], [ 0.0, %entry ]
  %red = call float @llvm.kgpu.subgroup.fquadshuffle.f32(float %number, i32 1)
  %color = insertelement <4 x float> zeroinitializer, float %red, i32 0
  call void @result(<4 x float> %color)
  ret void
}

declare void @llvm.kgpu.demote.to.helper.invocation()
declare float @llvm.kgpu.subgroup.fquadshuffle.f32(float, i32)
