; A 64-bit address keeps both registers, though its upper half is constant: in a load
; with an index, an alias can't replace one of them.
; RUN: %compute --set=44=1 --set=52=1 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 7
; CHECK-NEXT: dst[64] = 64
; CHECK-NEXT: dst[127] = 71
define void @main() {
entry:
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %half = and i32 %i, 64
  %bytes = shl i32 %half, 2
  %row = add i32 %s, %bytes
  %p = inttoptr i32 %row to float addrspace(1)*
  %column = and i32 %i, 7
  %from = getelementptr float, float addrspace(1)* %p, i32 %column
  %x = load float, float addrspace(1)* %from
  call void @result(float %x)
  ret void
}
