; RUN: kclc-opt -run=kgpu-work-item-ranges %s | FileCheck %s

; The driver merges two work-groups and numbers their work-items consecutively, so local IDs may
; exceed the required size.
; CHECK: get.local.id(i32 0), !range ![[ANY:[0-9]+]]
; CHECK: ![[ANY]] = !{i32 0, i32 1024}
define i32 @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
  %l = call i32 @llvm.opencl.get.local.id(i32 0)
  %group = lshr i32 %l, 5
  ret i32 %group
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
!kgpu.small.workgroupu.packfactor = !{!0}
!0 = !{i32 2, i32 1, i32 1}
