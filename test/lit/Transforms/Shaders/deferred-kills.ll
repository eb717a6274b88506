; On chips that discard pixels at the end of the shader, a discarded pixel skips all writes to
; images, counters and other memory before that.
; RUN: kclc-opt -run=kgpu-deferred-kills %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; CHECK-LABEL: @main(
; CHECK:      br i1
; CHECK:      call void @llvm.kgpu.store.uav
; CHECK:      br i1
; CHECK:      call i32 @llvm.atomic.load.add
; CHECK:      br i1
; CHECK:      call i32 @llvm.kgpu.atomic.op.uav
; CHECK:      br i1
; CHECK:      store float
; CHECK:      br i1
; CHECK:      call void @llvm.memset
; CHECK:      call i1 @llvm.kgpu.ball
; CHECK-NEXT: call void @llvm.kgpu.kill
; CHECK-NEXT: ret void
define void @main(i1 %hole, i32 %at, float addrspace(1)* %p, i32 addrspace(1)* %counter) {
  call void @llvm.kgpu.kill(i1 %hole)
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 0, i32 %at, <1 x i32> zeroinitializer)
  %a = call i32 @llvm.atomic.load.add.i32.p1i32(i32 addrspace(1)* %counter, i32 1)
  %b = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 2, i32 -1, i32 0, i32 5, i32 %at, i32 %a, i32 0, i32 0)
  store float 1.0, float addrspace(1)* %p
  %bytes = bitcast float addrspace(1)* %p to i8 addrspace(1)*
  call void @llvm.memset.p1i8.i32(i8 addrspace(1)* %bytes, i8 0, i32 16, i1 false)
  ; A sub-group operation needs all lanes, so it isn't skipped.
  %all = call i1 @llvm.kgpu.ball(i32 %b)
  ret void
}

declare void @llvm.kgpu.kill(i1)
declare void @llvm.kgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
declare i32 @llvm.atomic.load.add.i32.p1i32(i32 addrspace(1)*, i32)
declare i32 @llvm.kgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)
declare void @llvm.memset.p1i8.i32(i8 addrspace(1)*, i8, i32, i1)
declare i1 @llvm.kgpu.ball(i32)
