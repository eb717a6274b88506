; Private arrays with many initial values: a loop copies them from a table.
; dst[i] = own[i] + copy[i + 1100], where both contain 7 * k + 3 and the shader has
; added 1 to own[i].
; RUN: cat %heads/compute.ll > %t.head.ll
; RUN: python3 -c "n = ', '.join('i32 ' + str(7 * k + 3) for k in range(1230)); print('@own = internal global [1230 x i32] [' + n + ']\n@table = constant [1230 x i32] [' + n + ']')" >> %t.head.ll
; RUN: run-shader --every-generation --head=%t.head.ll %s | FileCheck %s
; RUN: run-shader --head=%t.head.ll -O0 %s | FileCheck %s
; RUN: sed -i 's/i32 7, i32 15/i32 7, i32 11/' %t.head.ll
; RUN: run-shader --cycles --head=%t.head.ll %s | FileCheck %s --check-prefixes=SHORT,CHECK
; SHORT: {{ [0-9][0-9] words}}

; CHECK:      dst[0] = 7707
; CHECK-NEXT: dst[1] = 7721
; CHECK-NEXT: dst[63] = 8589
; CHECK-NEXT: dst[64] = 8603
; CHECK-NEXT: dst[127] = 9485

define void @main() {
  %i = call i32 @item()
  %copy = alloca [1230 x i32], align 4
  %to = bitcast [1230 x i32]* %copy to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* align 4 %to, i8* align 4 bitcast ([1230 x i32]* @table to i8*), i32 4920, i1 false)
  %p = getelementptr [1230 x i32], [1230 x i32]* @own, i32 0, i32 %i
  %old = load i32, i32* %p, align 4
  %new = add i32 %old, 1
  store volatile i32 %new, i32* %p, align 4
  %k = add i32 %i, 1100
  %q = getelementptr [1230 x i32], [1230 x i32]* %copy, i32 0, i32 %k
  %other = load volatile i32, i32* %q, align 4
  %again = load volatile i32, i32* %p, align 4
  %sum = add i32 %again, %other
  %y = uitofp i32 %sum to float
  call void @result(float %y)
  ret void
}

declare void @llvm.memcpy.p0i8.p0i8.i32(i8*, i8*, i32, i1)
