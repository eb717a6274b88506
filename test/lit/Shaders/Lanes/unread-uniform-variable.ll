; A uniform variable whose only load is dead. Constants that passes have derived from
; its address before don't count as uses.
; RUN: %pixel %s | FileCheck %s
; CHECK: RRRRRRR.

@shared = internal addrspace(5) global i32 undef

define void @main() {
  %p = alloca i32
  br label %next
next:
  %bits = load i32, i32 addrspace(5)* @shared
  store i32 %bits, i32* %p
  %b = load i32, i32* %p
  %x = bitcast i32 %b to float
  %v = insertelement <4 x float> <float 0.0, float 0.0, float 0.0, float 1.0>, float %x, i32 0
  %v1 = insertelement <4 x float> %v, float 0.0, i32 1
  %v2 = insertelement <4 x float> %v1, float 1.0, i32 0
  %v3 = insertelement <4 x float> %v2, float 1.0, i32 0
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @color, <4 x float> %v3, i32 0, i32 4)
  ret void
}
