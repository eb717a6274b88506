; RUN: kclc-opt -run=kgpu-break-complex-expr,dce %s | FileCheck %s
; RUN: sed 's/^; ONLY-LARGE //' %s | kclc-opt -run=kgpu-break-complex-expr,dce \
; RUN:   | FileCheck %s --check-prefix=LARGE

target datalayout = "e-p:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-i64:64-n32"

; Offsets have 32 bits. A constant is added last, since memory instructions can do that themselves.
; CHECK-LABEL: @element(
; CHECK-NEXT: [[BASE:%.*]] = bitcast {{.*}} %p to i8 addrspace(1)*
; CHECK-NEXT: [[SUM:%.*]] = mul i32 %i, 12
; CHECK-NEXT: [[VAR:%.*]] = getelementptr i8, i8 addrspace(1)* [[BASE]], i32 [[SUM]]
; CHECK-NEXT: [[ALL:%.*]] = getelementptr i8, i8 addrspace(1)* [[VAR]], i32 4
; CHECK-NEXT: %q = bitcast i8 addrspace(1)* [[ALL]] to i32 addrspace(1)*
; LARGE-LABEL: @element(
; LARGE-NEXT: sext i32 %i to i64
; LARGE: mul i64 {{.*}}, 12
; LARGE: %q = inttoptr i64
define i32 @element([3 x i32] addrspace(1)* %p, i32 %i) {
  %w = sext i32 %i to i64
  %q = getelementptr inbounds [3 x i32], [3 x i32] addrspace(1)* %p, i64 %w, i64 1
  %r = load i32, i32 addrspace(1)* %q
  ret i32 %r
}

; Zero-extended offsets are marked.
; CHECK-LABEL: @forward(
; CHECK: getelementptr inbounds i8, {{.*}}, i32 {{%.*}}
define i32 @forward(i32 addrspace(1)* %p, i32 %i) {
  %w = zext i32 %i to i64
  %q = getelementptr inbounds i32, i32 addrspace(1)* %p, i64 %w
  %r = load i32, i32 addrspace(1)* %q
  ret i32 %r
}

; A byte may be 2 GB or more from the base, or before it.
; CHECK-LABEL: @byte(
; CHECK: add i64
; CHECK: inttoptr i64
define i8 @byte(i8 addrspace(1)* %p, i64 %i) {
  %q = getelementptr inbounds i8, i8 addrspace(1)* %p, i64 %i
  %r = load i8, i8 addrspace(1)* %q
  ret i8 %r
}

; If the address itself is used, it has to be exact, since it may be outside of the buffer.
; CHECK-LABEL: @outside(
; CHECK: inttoptr i64
define i64 @outside(i8 addrspace(1)* %p, i64 %i) {
  %q = getelementptr i8, i8 addrspace(1)* %p, i64 %i
  %r = ptrtoint i8 addrspace(1)* %q to i64
  ret i64 %r
}

; CHECK-LABEL: @choose(
; CHECK: icmp eq i64
; CHECK: select i1 %c, i64
define i32 addrspace(1)* @choose(i32 addrspace(1)* %p, i32 addrspace(1)* %q) {
  %c = icmp eq i32 addrspace(1)* %p, %q
  %r = select i1 %c, i32 addrspace(1)* %p, i32 addrspace(1)* null
  ret i32 addrspace(1)* %r
}

; ONLY-LARGE !llvm.large_buffer.enable = !{}
