; The runtime doesn't support negative offsets in relocations, so a variable with a pointer to an
; address below it is preceded by padding.
; RUN: kclc-opt -run=kgpu-global-packing %s | FileCheck %s
target datalayout = "e-p:32:32-p1:64:64"
target triple = "kgpu_64"

; CHECK: @from1 = {{.*}} getelementptr ({{.*}}@joined.variables, i32 0, i32 1, i32 -1)
; CHECK: @plain = addrspace(1) global i32 7
; CHECK: @joined.variables = internal addrspace(1) global <{ [4 x i8], [2 x i32] }> <{ [4 x i8] zeroinitializer, [2 x i32] [i32 1, i32 2] }>
@numbers = addrspace(1) global [2 x i32] [i32 1, i32 2]
@from1 = addrspace(1) global i32 addrspace(1)* getelementptr ([2 x i32], [2 x i32] addrspace(1)* @numbers, i32 0, i32 -1)
@plain = addrspace(1) global i32 7
