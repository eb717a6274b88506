; Functions with image parameters are inlined, since calls can't pass images.
; RUN: kclc-opt -run=kgpu-inline-resource-functions %s | FileCheck %s
target triple = "kgpu"
%opencl.image2d_ro_t = type opaque

; CHECK: define internal i32 @size({{.*}}) #[[INLINE:[0-9]+]]
; CHECK: define i32 @plain(i32 %x) {
; CHECK: attributes #[[INLINE]] = { alwaysinline
define i32 @size(%opencl.image2d_ro_t addrspace(1)* %image) {
  ret i32 0
}
define i32 @plain(i32 %x) {
  ret i32 %x
}
