; A pixel shader whose texture and sampler have different bindless bases. The left half
; of each tile is one texture, the right half another. They are selected in two ways
; that agree: by constant indexes, one of them large, and by an index that differs
; between lanes.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel --set=82=1 %s | FileCheck %s

; CHECK:      RRRRBBR.
; CHECK-NEXT: RRRRBB..
; CHECK-NEXT: BB00YY..
; CHECK-NEXT: BB00....
; CHECK-NEXT: RRR.....

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %right = fcmp oge float %u, 5.000000e-01
  ; Operands: attributes (two dimensions, bindless), bases 2 and 4, indexes.
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 3, i32 3>, i32 0, <2 x float> %uv, i32 0)
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 200, i32 200>, i32 0, <2 x float> %uv, i32 0)
  %first = select i1 %right, <4 x float> %b, <4 x float> %a
  %n = zext i1 %right to i32
  %id = add i32 %n, 3
  %ids0 = insertelement <2 x i32> undef, i32 %id, i32 0
  %ids1 = insertelement <2 x i32> %ids0, i32 3, i32 1
  %second = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> %ids1, i32 0, <2 x float> %uv, i32 0)
  %sum = fadd <4 x float> %first, %second
  %result = fmul <4 x float> %sum, <float 0.5, float 0.5, float 0.5, float 0.5>
  call void @result(<4 x float> %result)
  ret void
}
