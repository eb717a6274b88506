; Sums of products select a component, with a different index in each lane: no
; multiplications are left.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 10
; CHECK-NEXT: dst[1] = 21
; CHECK-NEXT: dst[63] = 103
; CHECK-NEXT: dst[64] = 74
; CHECK-NEXT: dst[127] = 167
; CODE-NOT: m{{ul|ad}}.f
; CODE: end

define void @main() {
  %i = call i32 @item()
  %k = and i32 %i, 3
  %s = call float @source(i32 %i)
  %x = fadd float %s, 10.0
  %y = fadd float %s, 20.0
  %z = fadd float %s, 30.0
  %w = fadd float %s, 40.0
  %e0 = extractelement <4 x float> <float 1.0, float 0.0, float 0.0, float 0.0>, i32 %k
  %e1 = extractelement <4 x float> <float 0.0, float 1.0, float 0.0, float 0.0>, i32 %k
  %e2 = extractelement <4 x float> <float 0.0, float 0.0, float 1.0, float 0.0>, i32 %k
  %e3 = extractelement <4 x float> <float 0.0, float 0.0, float 0.0, float 1.0>, i32 %k
  %p0 = fmul float %x, %e0
  %s1 = call float @llvm.kgpu.mad.f32(float %y, float %e1, float %p0)
  %p2 = fmul float %z, %e2
  %s2 = fadd float %s1, %p2
  %s3 = call float @llvm.kgpu.mad.f32(float %w, float %e3, float %s2)
  call void @result(float %s3)
  ret void
}
declare float @llvm.kgpu.mad.f32(float, float, float)
