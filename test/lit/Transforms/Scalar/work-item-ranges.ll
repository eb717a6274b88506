; Adds range metadata to queries of work-items, and replaces those with a known result.
; RUN: kclc-opt -run=kgpu-work-item-ranges %s | FileCheck %s

; A work-group has at most 1024 work-items.
; CHECK-LABEL: @any(
; CHECK: get.local.id(i32 %d), !range ![[ANY:[0-9]+]]
; CHECK: get.local.size(i32 0), !range ![[SIZE:[0-9]+]]
; CHECK: get.global.id(i32 0){{$}}
define i32 @any(i32 %d) "uniform-work-group-size"="true" {
  %a = call i32 @llvm.opencl.get.local.id(i32 %d)
  %b = call i32 @llvm.opencl.get.local.size(i32 0)
  %c = call i32 @llvm.opencl.get.global.id(i32 0)
  %s = add i32 %a, %b
  %t = add i32 %s, %c
  ret i32 %t
}

; The required size is the local size, if all work-groups have the same size.
; CHECK-LABEL: @required(
; CHECK: get.local.id(i32 1), !range ![[FOUR:[0-9]+]]
; CHECK-NEXT: add i32 %a, 4
define i32 @required() "uniform-work-group-size"="true" {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 4, i32 1)
  %a = call i32 @llvm.opencl.get.local.id(i32 1)
  %b = call i32 @llvm.opencl.get.local.size(i32 1)
  %s = add i32 %a, %b
  ret i32 %s
}

; The range includes the sizes of all dimensions.
; CHECK-LABEL: @some(
; CHECK: get.local.size(i32 %d), !range ![[SOME:[0-9]+]]
define i32 @some(i32 %d) "uniform-work-group-size"="true" {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 4, i32 1)
  %b = call i32 @llvm.opencl.get.local.size(i32 %d)
  ret i32 %b
}

; CHECK-LABEL: @rests(
; CHECK: get.local.size(i32 1), !range ![[REST:[0-9]+]]
define i32 @rests() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 4, i32 1)
  %b = call i32 @llvm.opencl.get.local.size(i32 1)
  ret i32 %b
}

; Small groups may share a wave, in which their work-items are numbered consecutively.
; CHECK-LABEL: @small(
; CHECK: get.local.id(i32 0), !range ![[WAVE:[0-9]+]]
define i32 @small() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 4, i32 1)
  %a = call i32 @llvm.opencl.get.local.id(i32 0)
  ret i32 %a
}

; CHECK-DAG: ![[ANY]] = !{i32 0, i32 1024}
; CHECK-DAG: ![[SIZE]] = !{i32 1, i32 1025}
; CHECK-DAG: ![[FOUR]] = !{i32 0, i32 4}
; CHECK-DAG: ![[SOME]] = !{i32 1, i32 257}
; CHECK-DAG: ![[REST]] = !{i32 1, i32 5}
; CHECK-DAG: ![[WAVE]] = !{i32 0, i32 32}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.opencl.get.local.size(i32)
declare i32 @llvm.opencl.get.global.id(i32)
