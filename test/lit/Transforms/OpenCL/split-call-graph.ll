; RUN: kclc-opt -run=KGPUSplitCallGraphPass %s | FileCheck %s

; CHECK-LABEL: define void @a()
; CHECK-NEXT:    call void @shared()
; CHECK-LABEL: define void @b()
; CHECK-NEXT:    call void @[[COPY:shared.+]]()
; CHECK-NEXT:    call void @own()
; CHECK:       define void @[[COPY]]()
; CHECK-NEXT:    call void @[[LEAF:leaf.+]]()
; CHECK:       define void @[[LEAF]]()
; CHECK:       !split.cl.program = !{}

define void @leaf() {
  ret void
}
define void @shared() {
  call void @leaf()
  ret void
}
define void @own() {
  ret void
}
define void @a() "kgpu.attr"="kernel" {
  call void @shared()
  ret void
}
define void @b() "kgpu.attr"="kernel" {
  call void @shared()
  call void @own()
  ret void
}
