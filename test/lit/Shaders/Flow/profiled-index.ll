; Between a write to the address register and its last use, some chips can't read
; constant registers, such as the one with the address of the profiling counters.
; RUN: run-shader --chip=0x08010000 --set=60=1 --set=44=1 --set=52=1 --head=%heads/compute.ll %s | FileCheck %s

; CHECK: counter 0 = 128
; CHECK: dst[1] = 3

@counters = external constant i32

define void @main() {
  %buffer = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @counters, i32 0, i32 1)
  %same = call i32 @llvm.kgpu.get.profile.buffer.base.i32.i32(i32 %buffer)
  %i = call i32 @item()
  %a = call float @source(i32 %i)
  %n = and i32 %i, 3
  %v0 = insertelement <4 x float> <float 1.0, float 2.0, float 3.0, float 4.0>, float %a, i32 0
  %v1 = insertelement <4 x float> %v0, float 9.0, i32 %n
  %x = extractelement <4 x float> %v1, i32 %n
  %r = call float @llvm.sqrt.f32(float %x)
  call void @result(float %r)
  ret void
}
declare float @llvm.sqrt.f32(float)
declare i32 @llvm.kgpu.get.profile.buffer.base.i32.i32(i32)
!kgpu.symbols.const = !{!0}
!0 = !{i32* @counters, i32 1, i32 1, i64 4503599627370499, i32 4}
