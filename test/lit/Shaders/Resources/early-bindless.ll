; A sample after a branch is hoisted above it, to another sample, though its base has to
; be in the address register then.
; RUN: %pixel %s | FileCheck %s
; The hardware can execute the first one before the shader starts.
; RUN: %pixel --set=82=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/pixel.ll --trace %S/../Stages/vertex.ll %s | FileCheck %s --check-prefix=CODE

; CHECK:      RRRRBBR.
; CHECK-NEXT: RRRRBB..

; CODE: {{ sam }}
; CODE: mov{{.*}} a1.x
; CODE: {{ sam }}
; CODE: {{ br }}
; CODE-NOT: {{ sam }}
; CODE: {{ end }}

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 3, i32 3>, i32 0, <2 x float> %uv, i32 0)
  %right = fcmp oge float %u, 5.000000e-01
  br i1 %right, label %more, label %end
more:
  call void asm sideeffect "nop;", ""()
  br label %end
end:
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 200, i32 200>, i32 0, <2 x float> %uv, i32 0)
  %result = select i1 %right, <4 x float> %b, <4 x float> %a
  call void @result(<4 x float> %result)
  ret void
}
