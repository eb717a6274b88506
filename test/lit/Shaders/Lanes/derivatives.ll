; Derivatives of the texture coordinates: 0.28 per pixel for u in x and for v in y, and
; 0 for the others. The colour is twice that. Inputs are also evaluated next to the
; pixel, from the coefficients of the triangle.
; RUN: %pixel %s | FileCheck %s

; CHECK:      position[2]
; CHECK-NEXT: MMMMMMM.
; CHECK-NEXT: MMMMMM..

define void @main() {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %i = extractelement <2 x float> %ij, i32 0
  %j = extractelement <2 x float> %ij, i32 1
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %uv0 = insertelement <2 x float> undef, float %u, i32 0
  %uv1 = insertelement <2 x float> %uv0, float %v, i32 1
  %dx = call float @llvm.kgpu.dsx.f32(float %u)
  %dy = call <2 x float> @llvm.kgpu.dsy.v2f32(<2 x float> %uv1)
  %dy0 = extractelement <2 x float> %dy, i32 0

  ; One pixel to the right, without perspective, u is larger by its derivative.
  %d = call { float, float, float, float, float, float, float, float, float } @llvm.kgpu.setup.bary.derivatives(float 1.000000e+00, float %i, float %j, i1 false)
  %ix = extractvalue { float, float, float, float, float, float, float, float, float } %d, 0
  %jx = extractvalue { float, float, float, float, float, float, float, float, float } %d, 1
  %iy = extractvalue { float, float, float, float, float, float, float, float, float } %d, 3
  %jy = extractvalue { float, float, float, float, float, float, float, float, float } %d, 4
  %at = call { float, float } @llvm.kgpu.calc.offset.bary.coords(float %ix, float %jx, float 0.000000e+00, float %iy, float %jy, float 0.000000e+00, float 1.000000e+00, float 0.000000e+00, float %i, float %j, float 1.000000e+00, i1 false)
  %ati = extractvalue { float, float } %at, 0
  %atj = extractvalue { float, float } %at, 1
  %right = call float @llvm.kgpu.eval.pulled(i32 4, float %ati, float %atj)
  %step = fsub float %right, %u
  %red = fadd float %step, %dx

  ; Fine derivatives take two instructions on older chips. This value has no other use,
  ; but both of them read it.
  %double = fmul float %v, 2.000000e+00
  %blue = call float @llvm.kgpu.dsypp.f32(float %double)

  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %red, i32 0, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %dy0, i32 1, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %blue, i32 2, i32 1)
  ret void
}

declare float @llvm.kgpu.dsx.f32(float)
declare <2 x float> @llvm.kgpu.dsy.v2f32(<2 x float>)
declare float @llvm.kgpu.dsypp.f32(float)
declare { float, float, float, float, float, float, float, float, float } @llvm.kgpu.setup.bary.derivatives(float, float, float, i1)
declare { float, float } @llvm.kgpu.calc.offset.bary.coords(float, float, float, float, float, float, float, float, float, float, float, i1)
declare float @llvm.kgpu.eval.pulled(i32, float, float)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
