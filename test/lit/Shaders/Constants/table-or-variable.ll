; Odd work-items load from a table, the others from a private variable. After
; simplification of the control flow, that is a single load, with a pointer to either.
; dst[i] = (i odd ? table : own)[i / 8 % 8]
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 52
; CHECK-NEXT: dst[64] = 64
; CHECK-NEXT: dst[127] = 52

@table = internal constant [8 x i32] [i32 3, i32 10, i32 17, i32 24, i32 31, i32 38, i32 45, i32 52]
@own = internal global [8 x i32] [i32 1, i32 2, i32 3, i32 4, i32 5, i32 6, i32 7, i32 8]

define void @main() {
  %i = call i32 @item()
  %n = and i32 %i, 7
  %to = getelementptr [8 x i32], [8 x i32]* @own, i32 0, i32 %n
  store i32 %i, i32* %to
  %eighth = lshr i32 %i, 3
  %k = and i32 %eighth, 7
  %odd = trunc i32 %i to i1
  br i1 %odd, label %shared, label %private
shared:
  %p = getelementptr [8 x i32], [8 x i32]* @table, i32 0, i32 %k
  %x = load i32, i32* %p
  br label %end
private:
  %q = getelementptr [8 x i32], [8 x i32]* @own, i32 0, i32 %k
  %y = load i32, i32* %q
  br label %end
end:
  %z = phi i32 [ %x, %shared ], [ %y, %private ]
  %f = uitofp i32 %z to float
  call void @result(float %f)
  ret void
}
