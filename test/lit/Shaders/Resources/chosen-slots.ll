; A buffer with a variable slot. The slot is uniform at first, then different in each
; lane, and at last uniform on each side of a branch, but not the same on both. Both
; buffers contain their indexes: dst[i] = 101 i + 10 (i xor 1).
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 10
; CHECK-NEXT: dst[1] = 101
; CHECK-NEXT: dst[63] = 6983
; CHECK-NEXT: dst[64] = 7114

; CODE-DAG: ldib{{.*}}.mode1{{[. ]}}
; CODE-DAG: ldib{{.*}}.mode2{{[. ]}}

define void @main() {
  %i = call i32 @item()
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %three = fptoui float %x to i32
  %zero = lshr i32 %three, 2
  %a = call float @read(i32 %zero, i32 %i)
  %odd = and i32 %i, 1
  %next = xor i32 %i, 1
  %b = call float @read(i32 %odd, i32 %next)
  %b10 = fmul float %b, 10.0
  %ab = fadd float %a, %b10
  %is.odd = icmp ne i32 %odd, 0
  br i1 %is.odd, label %second, label %first
first:
  %high = lshr i32 %i, 20
  %c = call float @read(i32 %high, i32 %i)
  br label %end
second:
  %high.too = lshr i32 %i, 20
  %other = add i32 %high.too, 1
  %d = call float @read(i32 %other, i32 %i)
  br label %end
end:
  %e = phi float [ %c, %first ], [ %d, %second ]
  %e100 = fmul float %e, 100.0
  %sum = fadd float %ab, %e100
  call void @result(float %sum)
  ret void
}

define internal float @read(i32 %slot, i32 %i) alwaysinline {
  %w = call <1 x float> @llvm.kgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 %slot, i32 %i)
  %x = extractelement <1 x float> %w, i32 0
  ret float %x
}

declare <1 x float> @llvm.kgpu.load.uav.v1f32.i32(i32, i32, i32, i32)
