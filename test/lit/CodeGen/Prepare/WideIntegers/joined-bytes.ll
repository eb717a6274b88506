; Three bytes that are cast to an integer are combined with shifts: i24 is emulated in 32 bits, and
; no vector of three bytes has that size.
; RUN: kclc-opt -run=KGPUEmulate %s | FileCheck %s
; CHECK-NOT: bitcast
; CHECK: shl i32 {{.*}}, 16
define i32 @f(<3 x i8> %v) {
  %n = bitcast <3 x i8> %v to i24
  %w = zext i24 %n to i32
  ret i32 %w
}
