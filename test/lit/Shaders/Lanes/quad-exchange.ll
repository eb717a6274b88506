; Lanes of a quad read from each other: from the horizontal, vertical and diagonal
; neighbour, from the same lane in all, and from a lane that each selects, here the next
; one. Each result is a digit.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 12331
; CHECK-NEXT: dst[1] = 3232
; CHECK-NEXT: dst[63] = 21030

define void @main() {
  %i = call i32 @item()
  %x = and i32 %i, 3
  %f = uitofp i32 %x to float
  %beside = call i32 @llvm.kgpu.subgroup.iquadswap.i32(i32 %x, i32 0)
  %below = call float @llvm.kgpu.subgroup.fquadswap.f32(float %f, i32 1)
  %across = call i32 @llvm.kgpu.subgroup.iquadswap.i32(i32 %x, i32 2)
  %all = call float @llvm.kgpu.subgroup.fquadbroadcast.f32(float %f, i32 3)
  %next = add i32 %x, 1
  %one = call i32 @llvm.kgpu.subgroup.iquadshuffle.i32(i32 %x, i32 %next)
  %a = uitofp i32 %beside to float
  %c = uitofp i32 %across to float
  %e = uitofp i32 %one to float
  %a4 = fmul float %a, 1.000000e+04
  %b3 = fmul float %below, 1.000000e+03
  %c2 = fmul float %c, 1.000000e+02
  %d1 = fmul float %all, 1.000000e+01
  %ab = fadd float %a4, %b3
  %cd = fadd float %c2, %d1
  %abcd = fadd float %ab, %cd
  %sum = fadd float %abcd, %e
  call void @result(float %sum)
  ret void
}

declare i32 @llvm.kgpu.subgroup.iquadswap.i32(i32, i32)
declare float @llvm.kgpu.subgroup.fquadswap.f32(float, i32)
declare float @llvm.kgpu.subgroup.fquadbroadcast.f32(float, i32)
declare i32 @llvm.kgpu.subgroup.iquadshuffle.i32(i32, i32)
