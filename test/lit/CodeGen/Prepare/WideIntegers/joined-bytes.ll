; Three bytes as one number: no vector has the width that it gets.
; RUN: kclc-opt -run=KGPUEmulate %s | FileCheck %s
; CHECK-NOT: bitcast
; CHECK: shl i32 {{.*}}, 16
define i32 @f(<3 x i8> %v) {
  %n = bitcast <3 x i8> %v to i24
  %w = zext i24 %n to i32
  ret i32 %w
}
