; Duplicates the last block for each predecessor, so that its calls have a constant argument.
; RUN: kclc-opt -run=ir-taildup %s | FileCheck %s
; RUN: kclc-opt -run=ir-taildup -ir-taildup-heur-min-num-calls=6 %s | FileCheck %s --check-prefix=FEW
target triple = "kgpu"

; CHECK-LABEL: @ways(
; CHECK: br i1 %c, label %[[SEVEN:.*]], label %[[NINE:.*]]
; CHECK-COUNT-6: call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 {{7|9}})
; CHECK: ret i32
; CHECK: %n = phi i32 [ {{7|9}}, %
; CHECK: ret i32
; FEW-LABEL: @ways(
; FEW: ret i32
; FEW-NOT: ret i32
define i32 @ways(i32 %x, i1 %c) {
  br i1 %c, label %seven, label %nine
seven:
  br label %end
nine:
  br label %end
end:
  %n = phi i32 [ 7, %seven ], [ 9, %nine ]
  %a = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %b = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %d = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %e = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %f = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %g = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %s = add i32 %a, %g
  ret i32 %s
}
declare i32 @llvm.kgpu.umul24.i32(i32, i32)

; Called functions are inlined with the constant.
; CHECK-LABEL: @inlined(
; FEW-LABEL: @inlined(
; CHECK-NOT: call
; CHECK: ret i32
; CHECK-NOT: call
; CHECK: ret i32
define i32 @inlined(i32 %x, i1 %c) {
  br i1 %c, label %seven, label %nine
seven:
  br label %end
nine:
  br label %end
end:
  %n = phi i32 [ 7, %seven ], [ 9, %nine ]
  %a = call i32 @product(i32 %x, i32 %n)
  %b = call i32 @product(i32 %a, i32 %n)
  %d = call i32 @product(i32 %b, i32 %n)
  %e = call i32 @product(i32 %d, i32 %n)
  %f = call i32 @product(i32 %e, i32 %n)
  %g = call i32 @product(i32 %f, i32 %n)
  ret i32 %g
}
define i32 @product(i32 %x, i32 %n) {
  %r = mul i32 %x, %n
  ret i32 %r
}

; Both edges of a branch may go to the last block.
; CHECK-LABEL: @twice(
; CHECK: call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 {{7|9}})
; CHECK: ret i32
; CHECK: ret i32
define i32 @twice(i32 %x, i1 %c, i1 %d) {
  br i1 %c, label %seven, label %nine
seven:
  br i1 %d, label %end, label %end
nine:
  br label %end
end:
  %n = phi i32 [ 7, %seven ], [ 7, %seven ], [ 9, %nine ]
  %a = call i32 @llvm.kgpu.umul24.i32(i32 %x, i32 %n)
  %b = call i32 @llvm.kgpu.umul24.i32(i32 %a, i32 %n)
  %e = call i32 @llvm.kgpu.umul24.i32(i32 %b, i32 %n)
  %f = call i32 @llvm.kgpu.umul24.i32(i32 %e, i32 %n)
  %g = call i32 @llvm.kgpu.umul24.i32(i32 %f, i32 %n)
  %h = call i32 @llvm.kgpu.umul24.i32(i32 %g, i32 %n)
  ret i32 %h
}

; Not duplicated: a function that isn't inlined doesn't benefit from the constant.
; CHECK-LABEL: @kept(
; CHECK: ret i32
; CHECK-NOT: ret i32
define i32 @kept(i32 %x, i1 %c) {
  br i1 %c, label %seven, label %nine
seven:
  br label %end
nine:
  br label %end
end:
  %n = phi i32 [ 7, %seven ], [ 9, %nine ]
  %a = call i32 @far(i32 %x, i32 %n)
  %b = call i32 @far(i32 %a, i32 %n)
  %d = call i32 @far(i32 %b, i32 %n)
  %e = call i32 @far(i32 %d, i32 %n)
  %f = call i32 @far(i32 %e, i32 %n)
  %g = call i32 @far(i32 %f, i32 %n)
  ret i32 %g
}
; CHECK-LABEL: define i32 @far(
define i32 @far(i32 %x, i32 %n) noinline {
  ret i32 %x
}
