; Broadcasts read a per-lane register of the source lane, so a value in a constant
; register is copied to one first. Assembly text has no form for other operands.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE
; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 3
; CODE: mova
; CODE-NOT: raw_instruction
; CODE: end;

define void @main() {
  %i = call i32 @item()
  %from = call i32 @llvm.opencl.get.group.id(i32 0)
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %x = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %y = call float @llvm.kgpu.sub.group.broadcast.float.f32(float %x, i32 %from, i32 %lane)
  call void @result(float %y)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
declare float @llvm.kgpu.sub.group.broadcast.float.f32(float, i32, i32)
