; The second loop has (sum & 3) + 1 iterations. Loop strength reduction replaces that
; mask with a 2-bit integer.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 1
; CHECK-NEXT: dst[64] = 1
; CHECK-NEXT: dst[127] = 1

define void @main() {
entry:
  %i = call i32 @item()
  %rounds = and i32 %i, 3
  br label %sum
sum:
  %a = phi i32 [ 0, %entry ], [ %a.next, %sum ]
  %s = phi i32 [ 0, %entry ], [ %s.next, %sum ]
  %s.next = add i32 %s, %i
  %sf = uitofp i32 %s to float
  call void @result(float %sf)
  %a.next = add i32 %a, 1
  %a.done = icmp eq i32 %a, %rounds
  br i1 %a.done, label %middle, label %sum
middle:
  %mask = and i32 %s.next, 3
  br label %count
count:
  %c = phi i32 [ 0, %middle ], [ %c.next, %count ]
  %c.next = add i32 %c, 1
  %cf = uitofp i32 %c.next to float
  call void @result(float %cf)
  %c.done = icmp eq i32 %c, %mask
  br i1 %c.done, label %end, label %count
end:
  ret void
}
