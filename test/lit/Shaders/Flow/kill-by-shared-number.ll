; A kill may be hoisted above a branch that it doesn't depend on, but not above the
; store to a uniform variable that its condition loads.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel -O0 %s | FileCheck %s
; CHECK: RRGGRRG.
; CHECK: WWWWWW..

@limit = internal addrspace(5) global i32 undef

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %v = extractelement <2 x float> %uv, i32 1
  %side = fcmp olt float %v, 5.000000e-01
  store i32 0, i32 addrspace(5)* @limit
  br i1 %side, label %texel, label %end

texel:
  %t = call <4 x float> @texel(<2 x float> %uv)
  br label %end

end:
  %color = phi <4 x float> [ %t, %texel ], [ <float 1.0, float 1.0, float 1.0, float 1.0>, %0 ]
  store i32 1, i32 addrspace(5)* @limit
  %l = load i32, i32 addrspace(5)* @limit
  %none = icmp eq i32 %l, 0
  call void @llvm.kgpu.kill(i1 %none)
  call void @result(<4 x float> %color)
  ret void
}
