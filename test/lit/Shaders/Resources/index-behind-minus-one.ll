; The element after a node's parent in a heap, where the parent of 0 is -1: the
; instruction adds its constant offset in 32 bits. The buffer contains its indexes.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 32
; CODE: ldib{{.*}}.offset1{{ }}

define void @main() {
  %i = call i32 @item()
  %before = add i32 %i, -1
  %parent = ashr i32 %before, 1
  %at = add i32 %parent, 1
  %read = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %at)
  %word = extractelement <1 x i32> %read, i32 0
  %x = bitcast i32 %word to float
  call void @result(float %x)
  ret void
}

declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
