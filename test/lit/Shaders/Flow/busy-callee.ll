; The callee needs more registers than its caller. The register of the stack pointer is
; above those of both.
; RUN: %compute %s | FileCheck %s
; CHECK:      dst[0] = 5
; CHECK-NEXT: dst[1] = 106
; CHECK-NEXT: dst[63] = 1568
; CHECK-NEXT: dst[64] = 69
; CHECK-NEXT: dst[127] = 1632

define internal i32 @f(i32 %k) noinline {
  %a = alloca [16 x i32]
  %p0 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 0
  store i32 5, i32* %p0
  %p1 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 1
  store i32 105, i32* %p1
  %p2 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 2
  store i32 205, i32* %p2
  %p3 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 3
  store i32 305, i32* %p3
  %p4 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 4
  store i32 405, i32* %p4
  %p5 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 5
  store i32 505, i32* %p5
  %p6 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 6
  store i32 605, i32* %p6
  %p7 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 7
  store i32 705, i32* %p7
  %p8 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 8
  store i32 805, i32* %p8
  %p9 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 9
  store i32 905, i32* %p9
  %p10 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 10
  store i32 1005, i32* %p10
  %p11 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 11
  store i32 1105, i32* %p11
  %p12 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 12
  store i32 1205, i32* %p12
  %p13 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 13
  store i32 1305, i32* %p13
  %p14 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 14
  store i32 1405, i32* %p14
  %p15 = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 15
  store i32 1505, i32* %p15
  %n = and i32 %k, 15
  %p = getelementptr [16 x i32], [16 x i32]* %a, i32 0, i32 %n
  %r = load i32, i32* %p
  ret i32 %r
}
define void @main() {
  %i = call i32 @item()
  %x = alloca i32
  store volatile i32 %i, i32* %x
  %y = call i32 @f(i32 %i)
  %z = load volatile i32, i32* %x
  %s = add i32 %y, %z
  %t = uitofp i32 %s to float
  call void @result(float %t)
  ret void
}
