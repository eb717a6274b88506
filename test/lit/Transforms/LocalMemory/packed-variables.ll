; RUN: kclc-opt -run=packed-variables %s | FileCheck %s

; Two floats are packed into an array. A variable of another type, and one that is visible outside
; of the module, aren't. Arrays that are often accessed at the same index are interleaved.
target triple = "kgpu"

@a = internal addrspace(3) global float undef
@b = internal addrspace(3) global [1 x float] undef
@c = internal addrspace(3) global i64 undef
@d = addrspace(3) global float undef
@x = internal addrspace(3) global [64 x i32] undef
@y = internal addrspace(3) global [64 x i32] undef
@z = internal addrspace(3) global [64 x i32] undef
; CHECK-DAG: @Packed = internal addrspace(3) global [2 x float] undef
; CHECK-DAG: @PackedArray = internal addrspace(3) global [128 x i32] undef
; CHECK-DAG: @z = internal addrspace(3) global [64 x i32] undef
; CHECK-DAG: @c = internal
; CHECK-DAG: @d = addrspace(3)

; CHECK-LABEL: @scalars
; CHECK: load float, float addrspace(3)* getelementptr inbounds ([2 x float], [2 x float] addrspace(3)* @Packed, i32 0, i32 0)
; CHECK: store float {{.*}} @Packed, i32 0, i32 1)
define void @scalars() {
  %v = load float, float addrspace(3)* @a
  store float %v, float addrspace(3)* getelementptr ([1 x float], [1 x float] addrspace(3)* @b, i32 0, i32 0)
  store i64 0, i64 addrspace(3)* @c
  store float %v, float addrspace(3)* @d
  ret void
}

; CHECK-LABEL: @arrays
; CHECK: mul i32 %i0, 2
; CHECK: %[[EVEN:.*]] = add i32 {{.*}}, 0
; CHECK: @PackedArray, i32 0, i32 %[[EVEN]]
; CHECK: mul i32 %i0, 2
; CHECK: %[[ODD:.*]] = add i32 {{.*}}, 1
; CHECK: getelementptr [128 x i32], [128 x i32] addrspace(3)* @PackedArray, i32 0, i32 %[[ODD]]
define void @arrays(i32 %i0) {
  %i1 = add i32 %i0, 1
  %i2 = add i32 %i0, 2
  %i3 = add i32 %i0, 3
  %i4 = add i32 %i0, 4
  %i5 = add i32 %i0, 5
  %x0 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @x, i32 0, i32 %i0
  %y0 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @y, i32 0, i32 %i0
  %v0 = load i32, i32 addrspace(3)* %y0, align 16
  store i32 %v0, i32 addrspace(3)* %x0
  %x1 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @x, i32 0, i32 %i1
  %y1 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @y, i32 0, i32 %i1
  %v1 = load i32, i32 addrspace(3)* %y1, align 16
  store i32 %v1, i32 addrspace(3)* %x1
  %x2 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @x, i32 0, i32 %i2
  %y2 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @y, i32 0, i32 %i2
  %v2 = load i32, i32 addrspace(3)* %y2, align 16
  store i32 %v2, i32 addrspace(3)* %x2
  %x3 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @x, i32 0, i32 %i3
  %y3 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @y, i32 0, i32 %i3
  %v3 = load i32, i32 addrspace(3)* %y3, align 16
  store i32 %v3, i32 addrspace(3)* %x3
  %x4 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @x, i32 0, i32 %i4
  %y4 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @y, i32 0, i32 %i4
  %v4 = load i32, i32 addrspace(3)* %y4, align 16
  store i32 %v4, i32 addrspace(3)* %x4
  %x5 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @x, i32 0, i32 %i5
  %y5 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @y, i32 0, i32 %i5
  %v5 = load i32, i32 addrspace(3)* %y5, align 16
  store i32 %v5, i32 addrspace(3)* %x5
  %z0 = getelementptr [64 x i32], [64 x i32] addrspace(3)* @z, i32 0, i32 %i0
  store i32 0, i32 addrspace(3)* %z0
  ret void
}
