; Limits for all dispatches and for single values, which the driver guarantees.
; RUN: kclc-opt -run=kgpu-work-item-ranges %s | FileCheck %s

; CHECK-LABEL: @limits(
; CHECK-NEXT: get.group.id(i32 0), !range ![[GROUPS:[0-9]+]]
; CHECK-NEXT: get.group.id(i32 1){{$}}
; CHECK-NEXT: get.local.id(i32 0), !range ![[ITEMS:[0-9]+]]
; CHECK-NEXT: load i32, i32* %p, align 4, !range ![[VALUES:[0-9]+]]
; CHECK-NOT: get.group.id(i32 2)
define i32 @limits(i32* %p) {
  %a = call i32 @llvm.opencl.get.group.id(i32 0)
  %b = call i32 @llvm.opencl.get.group.id(i32 1)
  %c = call i32 @llvm.opencl.get.local.id(i32 0)
  %d = load i32, i32* %p, !valuetracking.knownzero.mask !3
  %e = call i32 @llvm.opencl.get.group.id(i32 2)
  %s = add i32 %a, %b
  %t = add i32 %c, %d
  %u = add i32 %s, %t
  %v = add i32 %u, %e
  ret i32 %v
}

declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)

; CHECK-DAG: ![[GROUPS]] = !{i32 0, i32 1000}
; CHECK-DAG: ![[ITEMS]] = !{i32 0, i32 16}
; CHECK-DAG: ![[VALUES]] = !{i32 0, i32 256}
!llvm.module.flags = !{!0, !1, !2}
!0 = !{i32 1, !"llvm.workgroup_count_limit_x", i32 1000}
!1 = !{i32 1, !"llvm.workgroup_local_size_limit", i32 16}
!2 = !{i32 1, !"llvm.workgroup_count_limit_z", i32 1}
!3 = !{i32 -256}
