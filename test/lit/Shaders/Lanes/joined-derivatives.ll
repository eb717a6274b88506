; Derivatives in the same direction are merged to a vector if the first one has no use
; in between. The results are the same: u and v change by 0.28 per pixel, in x and in y.
; RUN: cat %heads/pixel.ll %s > %t.ll
; RUN: kclc-opt -run=DerivativeVectorizer %t.ll > %t.joined.ll
; RUN: FileCheck --check-prefix=JOINED %s < %t.joined.ll
; RUN: run-shader --head=%heads/pixel.ll %S/../Stages/vertex.ll %s > %t.apart
; RUN: run-shader %S/../Stages/vertex.ll %t.joined.ll | diff - %t.apart

; JOINED-COUNT-2: call <2 x float> @llvm.kgpu.dsx.v2f32
; JOINED: call <3 x float> @llvm.kgpu.dsy.v3f32
; JOINED-NOT: call float @llvm.kgpu.ds
; JOINED: %late = fmul float
; JOINED: call float @llvm.kgpu.dsx.f32(float %late)
; JOINED-NOT: call {{.*}} @llvm.kgpu.ds
define void @main() {
  %ij = call <2 x float> @llvm.kgpu.global.vec.get.reg.v2f32.p0v2f32(<2 x float>* @ij, i32 0, i32 2)
  %u = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> %ij)
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 5, i32 0, <2 x float> %ij)
  %sum = fadd float %u, %v
  %product = fmul float %u, %v
  %x0 = call float @llvm.kgpu.dsx.f32(float %u)
  %y0 = call float @llvm.kgpu.dsy.f32(float %u)
  %x1 = call float @llvm.kgpu.dsx.f32(float %v)
  %x2 = call float @llvm.kgpu.dsx.f32(float %sum)
  %y1 = call float @llvm.kgpu.dsy.f32(float %v)
  %x3 = call float @llvm.kgpu.dsx.f32(float %product)
  %y2 = call float @llvm.kgpu.dsy.f32(float %product)
  %late = fmul float %x0, %y2
  %x4 = call float @llvm.kgpu.dsx.f32(float %late)
  %a = fadd float %x1, %y0
  %red = fadd float %a, %x4
  %green = fadd float %x2, %y1
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %red, i32 0, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %green, i32 1, i32 1)
  call void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>* @color, float %x3, i32 2, i32 1)
  ret void
}

declare float @llvm.kgpu.dsx.f32(float)
declare float @llvm.kgpu.dsy.f32(float)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
