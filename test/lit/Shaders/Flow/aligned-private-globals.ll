; A private global variable keeps its alignment in private memory, where it follows a
; table of three i16: pairs of its elements are loaded as i32.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 6
; CHECK-NEXT: dst[1] = 9

@table = internal addrspace(2) constant [3 x i16] [i16 5, i16 6, i16 7]
@g = internal global [4 x i16] [i16 1, i16 2, i16 3, i16 4], align 4
define void @main() {
  %i = call i32 @item()
  %k = and i32 %i, 1
  %t = getelementptr [3 x i16], [3 x i16] addrspace(2)* @table, i32 0, i32 %k
  %o = load i16, i16 addrspace(2)* %t
  %w = getelementptr i32, i32* bitcast ([4 x i16]* @g to i32*), i32 %k
  %v = load i32, i32* %w, align 4
  %l = and i32 %v, 65535
  %z = zext i16 %o to i32
  %s = add i32 %l, %z
  %x = sitofp i32 %s to float
  call void @result(float %x)
  ret void
}
