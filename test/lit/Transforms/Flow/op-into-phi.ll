; Moves additions and multiplications in a loop to the only path on which they have an effect.
; RUN: kclc-opt -run=kgpu-op-into-phi %s | FileCheck %s
target triple = "kgpu"

; CHECK-LABEL: @loop(
; CHECK: some:
; CHECK: %sum = add i32 %v, %o
; CHECK-NEXT: %both = fmul float %g, %h
; CHECK-NEXT: br label %join
; CHECK: join:
; CHECK: phi float [ %both, %some ], [ 0.000000e+00, %head ]
; CHECK: phi i32 [ %sum, %some ], [ %o, %head ]
; Not moved: 0 / 0 isn't 0, and both predecessors would have to compute the integer product.
; CHECK: %quotient = fdiv float %p, %q
; CHECK: %product = mul i32 %x, %o
define void @loop(i32 %o, i32 %n, float %g, i32* %out, float* %fout) {
entry:
  %h = fadd float %g, 1.0
  br label %head
head:
  %i = phi i32 [ 0, %entry ], [ %next, %join ]
  %odd = trunc i32 %i to i1
  br i1 %odd, label %some, label %join
some:
  %v = mul i32 %i, %i
  br label %join
join:
  %x = phi i32 [ 0, %head ], [ %v, %some ]
  %p = phi float [ 0.0, %head ], [ %g, %some ]
  %q = phi float [ -0.0, %head ], [ %h, %some ]
  %sum = add i32 %x, %o
  %both = fmul float %p, %q
  %quotient = fdiv float %p, %q
  %product = mul i32 %x, %o
  store volatile i32 %sum, i32* %out
  store volatile i32 %product, i32* %out
  store volatile float %both, float* %fout
  store volatile float %quotient, float* %fout
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %head, label %end
end:
  ret void
}
