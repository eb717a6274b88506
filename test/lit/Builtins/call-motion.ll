; RUN: kclc-opt -run=kgpu-call-motion %s | FileCheck %s
; Hoists calls of math functions out of loops.

declare float @_Z8__cl_sinf(float)
declare float @_Z8__cl_cosf(float)
declare float @_Z3logf(float)
declare float @_Z8__cl_powff(float, float)

; A quotient can't be computed if the loop has no iterations: the divisor may be 0.
define float @divide(i32 %x, i32 %y) {
  %q = sdiv i32 %x, %y
  %f = sitofp i32 %q to float
  %r = call float @_Z8__cl_sinf(float %f) #0
  ret float %r
}

define float @turn(float %x, float %angle) {
  %c = call float @_Z8__cl_cosf(float %angle) #0
  %s = call float @_Z8__cl_sinf(float %angle) #0
  %a = fmul float %x, %c
  %b = fsub float %a, %s
  ret float %b
}

; The function is inlined, since both calls can leave the loop. They become one.
; CHECK-LABEL: @angles(
; CHECK-NEXT: start:
; CHECK-NEXT: [[P:%.*]] = call <2 x float> @_Z8__sincosf(float %angle)
; CHECK-NEXT: br label %loop
; CHECK: body:
; CHECK-NOT: @turn
; CHECK: [[Q:%.*]] = sdiv i32 %n, %m
; CHECK: call float @_Z8__cl_sinf(
define float @angles(float %angle, i32 %n, i32 %m) {
start:
  br label %loop
loop:
  %i = phi i32 [ 0, %start ], [ %next, %body ]
  %sum = phi float [ 0.0, %start ], [ %both, %body ]
  %more = icmp slt i32 %i, %n
  br i1 %more, label %body, label %end
body:
  %turned = call float @turn(float %sum, float %angle)
  %q = call float @divide(i32 %n, i32 %m)
  %both = fadd float %turned, %q
  %next = add i32 %i, 1
  br label %loop
end:
  ret float %sum
}

; The first call probably runs in some iteration, the second one may never run.
; CHECK-LABEL: @conditions(
; CHECK: call float @_Z8__cl_cosf(float %angle)
; CHECK: loop:
; CHECK: rare:
; CHECK-NEXT: call float @_Z3logf(float %angle)
define float @conditions(float %angle, i32 %n, i1 %flag) {
start:
  br label %loop
loop:
  %i = phi i32 [ 0, %start ], [ %next, %latch ]
  %sum = phi float [ 0.0, %start ], [ %new, %latch ]
  %odd = trunc i32 %i to i1
  br i1 %odd, label %often, label %middle
often:
  %c = call float @_Z8__cl_cosf(float %angle) #0
  br label %middle
middle:
  %x = phi float [ %c, %often ], [ %sum, %loop ]
  br i1 %flag, label %rare, label %latch
rare:
  %s = call float @_Z3logf(float %angle) #0
  br label %latch
latch:
  %new = phi float [ %s, %rare ], [ %x, %middle ]
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret float %new
}

; Up to 3 squares, selected by the bits of the exponent.
; CHECK-LABEL: @polynomial(
; CHECK-NOT: @_Z8__cl_powff
; CHECK: ret float
define float @polynomial(float %x) {
start:
  br label %loop
loop:
  %i = phi i32 [ 0, %start ], [ %next, %loop ]
  %sum = phi float [ 0.0, %start ], [ %new, %loop ]
  %exponent = sitofp i32 %i to float
  %power = call float @_Z8__cl_powff(float %x, float %exponent) #0
  %new = fadd float %sum, %power
  %next = add nuw nsw i32 %i, 1
  %more = icmp ult i32 %next, 6
  br i1 %more, label %loop, label %end
end:
  ret float %new
}

attributes #0 = { nounwind readnone willreturn }
