; CorrelatedValuePropagation turns an addition that never overflows into a structure of the sum and
; false, which instruction selection doesn't support.
; RUN: kclc-opt -run=correlated-propagation,KGPUOptimize %s | FileCheck %s
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; CHECK-NOT: insertvalue
; CHECK:     [[SUM:%.*]] = add {{.*}}i32 %a, %b
; CHECK-NOT: extractvalue
define i32 @f(i32 %x, i32 %y) {
  %a = and i32 %x, 63
  %b = and i32 %y, 63
  %sum = call { i32, i1 } @llvm.uadd.with.overflow.i32(i32 %a, i32 %b)
  %overflows = extractvalue { i32, i1 } %sum, 1
  %n = extractvalue { i32, i1 } %sum, 0
  %r = select i1 %overflows, i32 %x, i32 %n
  ret i32 %r
}

declare { i32, i1 } @llvm.uadd.with.overflow.i32(i32, i32)
