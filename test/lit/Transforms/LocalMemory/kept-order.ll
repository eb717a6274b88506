; Arrays that aren't transposed: one whose dimensions are unknown, one whose address is passed to a
; function, and one in which adjacent lanes already access adjacent elements.
; RUN: kclc-opt -run=mat %s | FileCheck %s --implicit-check-not=transposed --implicit-check-not="getelementptr inbounds"

@overlapping = internal addrspace(3) global [256 x i32] undef
@passed = internal addrspace(3) global [16 x [16 x i32]] undef
@rows = internal addrspace(3) global [16 x [16 x i32]] undef
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @k(
define void @k(i32 %n, i32 %v) {
  %x = call i32 @llvm.opencl.get.local.id(i32 0), !range !0
  %y = call i32 @llvm.opencl.get.local.id(i32 1), !range !0
  %y16 = mul i32 %y, 16
  %anything = add i32 %y16, %n
  %p = getelementptr [256 x i32], [256 x i32] addrspace(3)* @overlapping, i32 0, i32 %anything
  store i32 %v, i32 addrspace(3)* %p
  %q = getelementptr [16 x [16 x i32]], [16 x [16 x i32]] addrspace(3)* @passed, i32 0, i32 %x, i32 %y
  store i32 %v, i32 addrspace(3)* %q
  call void @f(i32 addrspace(3)* %q)
  %r = getelementptr [16 x [16 x i32]], [16 x [16 x i32]] addrspace(3)* @rows, i32 0, i32 %y, i32 %x
  store i32 %v, i32 addrspace(3)* %r
  ret void
}
declare void @f(i32 addrspace(3)*)
declare i32 @llvm.opencl.get.local.id(i32)
!0 = !{i32 0, i32 16}
