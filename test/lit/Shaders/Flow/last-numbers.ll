; If the value of this iteration is positive, that of the previous one may still be
; negative: dst[i] counts how often it is.
; The values are (37 * iteration + 11 * i) % 16 - 8.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 2
; CHECK-NEXT: dst[1] = 2
; CHECK-NEXT: dst[63] = 6
; CHECK-NEXT: dst[64] = 2
; CHECK-NEXT: dst[127] = 6

define void @main() {
  %i = call i32 @item()
  call void @result(float 0.0)
  %x = and i32 %i, 15
  %turns = add i32 %x, 9
  %first = mul i32 %i, 11
  br label %loop
loop:
  %turn = phi i32 [ 0, %0 ], [ %turn1, %next ]
  %last = phi i32 [ 0, %0 ], [ %number, %next ]
  %count = phi i32 [ 0, %0 ], [ %count2, %next ]
  %step = mul i32 %turn, 37
  %sum = add i32 %step, %first
  %rest = and i32 %sum, 15
  %number = sub nsw i32 %rest, 8
  %turn1 = add nsw i32 %turn, 1
  %above = icmp sgt i32 %number, 0
  br i1 %above, label %ask, label %next
ask:
  %below = icmp slt i32 %last, 0
  br i1 %below, label %found, label %same
found:
  %count1 = add i32 %count, 1
  %result = sitofp i32 %count1 to float
  call void @result(float %result)
  br label %next
same:
  %old = sitofp i32 %count to float
  call void @result(float %old)
  br label %next
next:
  %count2 = phi i32 [ %count, %loop ], [ %count1, %found ], [ %count, %same ]
  %more = icmp slt i32 %turn1, %turns
  br i1 %more, label %loop, label %end
end:
  ret void
}
