; The scalar unit also has elementary functions, and uses their results:
; dst[i] = i * sqrt(6 / (group + 3)) * 3 / (group + 3).
; RUN: %compute --set=28=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 --trace %s | FileCheck %s --check-prefix=CODE
; CODE: rcp ur
; CODE: sqrt ur

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1.41421
; CHECK-NEXT: dst[63] = 89.0955
; CHECK-NEXT: dst[64] = 58.7878
; CHECK-NEXT: dst[127] = 116.657

define void @main() {
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %g = add i32 %group, 3
  %x = uitofp i32 %g to float
  %r = call float @llvm.kgpu.rcp.f32(float %x)
  %r2 = fmul float %r, 12.0
  %r3 = fmul float %r2, 0.5
  %s = call float @llvm.sqrt.f32(float %r3)
  %s2 = fmul float %s, 3.0
  %s3 = fmul float %s2, %r
  %y = uitofp i32 %i to float
  %z = fmul float %y, %s3
  call void @result(float %z)
  ret void
}
declare float @llvm.kgpu.rcp.f32(float)
declare float @llvm.sqrt.f32(float)
