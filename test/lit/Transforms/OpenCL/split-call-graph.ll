; Clones functions so that each is called by a single kernel.
; RUN: kclc-opt -run=KGPUSplitCallGraphPass %s | FileCheck %s

; CHECK-LABEL: define void @a()
; CHECK-NEXT:    call void @shared()
; CHECK-LABEL: define void @b()
; CHECK-NEXT:    call void @[[COPY:shared.+]]()
; CHECK-NEXT:    call void @own()
; CHECK-LABEL: define void @c()
; CHECK-NEXT:    call void @[[OWN:own.+]]()
; CHECK-NEXT:    call void @[[LEAF_OF_C:leaf.+]]()

; CHECK:       define void @[[COPY]]()
; CHECK-NEXT:    call void @[[LEAF:leaf.+]]()
; CHECK:       define void @[[LEAF]]()
; The second kernel keeps the original function, which now calls a copy. The third kernel must not
; create another copy of that one.
; CHECK:       define void @[[OWN]]()
; CHECK-NEXT:    call void @[[LEAF_OF_C]]()
; CHECK:       define void @[[LEAF_OF_C]]()
; CHECK-NOT:   define
; CHECK:       !split.cl.program = !{}

define void @leaf() {
  ret void
}
define void @shared() {
  call void @leaf()
  ret void
}
define void @own() {
  call void @leaf()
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
define void @c() "kgpu.attr"="kernel" {
  call void @own()
  call void @leaf()
  ret void
}
