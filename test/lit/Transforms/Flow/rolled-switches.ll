; Merges five cases that differ in a constant.
; RUN: kclc-opt -run=switchrolling,instcombine %s | FileCheck %s

; CHECK-LABEL: @rising(
; CHECK:       icmp ult i32 {{.*}}, 5
; CHECK:       shl i32 %x, 1
; CHECK-NEXT:  add i32 {{.*}}, 4
; CHECK-NEXT:  call i32 @f(i32 {{.*}}, i32 7)
; CHECK-NOT:   call
define i32 @rising(i32 %x) {
  switch i32 %x, label %end [ i32 3, label %c3
                              i32 4, label %c4
                              i32 5, label %c5
                              i32 6, label %c6
                              i32 7, label %c7 ]
c3:
  %r3 = call i32 @f(i32 10, i32 7)
  br label %end
c4:
  %r4 = call i32 @f(i32 12, i32 7)
  br label %end
c5:
  %r5 = call i32 @f(i32 14, i32 7)
  br label %end
c6:
  %r6 = call i32 @f(i32 16, i32 7)
  br label %end
c7:
  %r7 = call i32 @f(i32 18, i32 7)
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ %r3, %c3 ], [ %r4, %c4 ], [ %r5, %c5 ], [ %r6, %c6 ], [ %r7, %c7 ]
  ret i32 %r
}

; CHECK-LABEL: @falling(
; CHECK:       mul i32 %x, -2
; CHECK-NEXT:  add i32 {{.*}}, 14
define void @falling(i32 %x) {
  switch i32 %x, label %end [ i32 2, label %c3
                              i32 1, label %c4
                              i32 0, label %c5
                              i32 -1, label %c6
                              i32 -2, label %c7 ]
c3:
  call i32 @f(i32 10, i32 7)
  br label %end
c4:
  call i32 @f(i32 12, i32 7)
  br label %end
c5:
  call i32 @f(i32 14, i32 7)
  br label %end
c6:
  call i32 @f(i32 16, i32 7)
  br label %end
c7:
  call i32 @f(i32 18, i32 7)
  br label %end
end:
  ret void
}

; Not merged: the comparison of the fourth case has another predicate.
; CHECK-LABEL: @comparisons(
; CHECK:       switch
define i1 @comparisons(i32 %x, i32 %y) {
  switch i32 %x, label %end [ i32 3, label %c3
                              i32 4, label %c4
                              i32 5, label %c5
                              i32 6, label %c6
                              i32 7, label %c7 ]
c3:
  %r3 = icmp eq i32 %y, 10
  br label %end
c4:
  %r4 = icmp eq i32 %y, 12
  br label %end
c5:
  %r5 = icmp eq i32 %y, 14
  br label %end
c6:
  %r6 = icmp ne i32 %y, 16
  br label %end
c7:
  %r7 = icmp eq i32 %y, 18
  br label %end
end:
  %r = phi i1 [ false, %0 ], [ %r3, %c3 ], [ %r4, %c4 ], [ %r5, %c5 ], [ %r6, %c6 ], [ %r7, %c7 ]
  ret i1 %r
}

; Not merged: the last constant isn't a linear function
; of the case value, but equal to the first one.
; CHECK-LABEL: @numbers(
; CHECK:       switch
define void @numbers(i32 %x) {
  switch i32 %x, label %end [ i32 3, label %c3
                              i32 4, label %c4
                              i32 5, label %c5
                              i32 6, label %c6
                              i32 7, label %c7 ]
c3:
  call i32 @f(i32 10, i32 7)
  br label %end
c4:
  call i32 @f(i32 12, i32 7)
  br label %end
c5:
  call i32 @f(i32 14, i32 7)
  br label %end
c6:
  call i32 @f(i32 16, i32 7)
  br label %end
c7:
  call i32 @f(i32 10, i32 7)
  br label %end
end:
  ret void
}

declare i32 @f(i32, i32)

; The cases use different variables, even though these are identical.
; CHECK-LABEL: @variables(
; CHECK: switch
define i32 @variables(i32 %x, i32 %y) {
  %a = alloca i32
  %b = alloca i32
  %c = alloca i32
  %d = alloca i32
  %e = alloca i32
  switch i32 %x, label %end [ i32 0, label %c0
                              i32 1, label %c1
                              i32 2, label %c2
                              i32 3, label %c3
                              i32 4, label %c4 ]
c0:
  store i32 %y, i32* %a
  br label %end
c1:
  store i32 %y, i32* %b
  br label %end
c2:
  store i32 %y, i32* %c
  br label %end
c3:
  store i32 %y, i32* %d
  br label %end
c4:
  store i32 %y, i32* %e
  br label %end
end:
  %p = load i32, i32* %a
  %q = load i32, i32* %e
  %r = add i32 %p, %q
  ret i32 %r
}
