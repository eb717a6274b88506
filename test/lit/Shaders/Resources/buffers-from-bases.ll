; Writable buffers by index from base 3, where src follows dst, and by slot 1, which is
; dst. The base is only used if the access or the whole module is bindless.
; RUN: %compute %s | FileCheck %s
; RUN: sed "s/(i32 3,/(i32 2,/; s/i32 2, i32 0, i32 1,/i32 2, i32 3, i32 0,/" %s > %t.ll
; RUN: echo "!kgpu.bindless.uav = !{}" >> %t.ll
; RUN: %compute %t.ll | FileCheck %s

; CHECK:      dst[0] = 7
; CHECK-NEXT: dst[1] = 9
; CHECK-NEXT: dst[63] = 133

define void @main() {
  %i = call i32 @item()
  ; Operands: attributes (1: bindless, 2: a raw buffer), base, index of the buffer,
  ; element.
  %word = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 3, i32 3, i32 1, i32 %i)
  %bits = extractelement <1 x i32> %word, i32 0
  %x = bitcast i32 %bits to float
  ; Both buffers have 128 words.
  %size = call i32 @llvm.kgpu.uav.resinfo.i32(i32 3, i32 3, i32 0)
  %more = sub i32 %size, 121
  %seven = uitofp i32 %more to float
  %x7 = fadd float %x, %seven
  %new = bitcast float %x7 to i32
  ; 5: exchange.
  %old = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 2, i32 0, i32 1, i32 5, i32 %i, i32 %new, i32 0, i32 0)
  %newer = call i32 @llvm.kgpu.atomic.op.uav.i32(i32 3, i32 3, i32 0, i32 5, i32 %i, i32 0, i32 0, i32 0)
  %y = bitcast i32 %old to float
  %z = bitcast i32 %newer to float
  %yz = fadd float %y, %z
  %sum = insertelement <1 x float> undef, float %yz, i32 0
  call void @llvm.kgpu.store.uav.i32.v1f32(i32 3, i32 3, i32 0, i32 %i, <1 x float> %sum)
  ret void
}

declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
declare void @llvm.kgpu.store.uav.i32.v1f32(i32, i32, i32, i32, <1 x float>)
declare i32 @llvm.kgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)
declare i32 @llvm.kgpu.uav.resinfo.i32(i32, i32, i32)
