; Infers the address spaces of generic parameters from all calls.
; RUN: kclc-opt -run=kgpu-generic-parameters %s | FileCheck %s

@shared = internal addrspace(3) global [4 x i32] undef

; All calls pass private memory, some of them through another function. It keeps the layout for
; generic accesses, which load several words at once.
; CHECK: define internal i32 @inner(i32* nocapture %p, i32 %n) !kgpu.private.per.lane
; CHECK-NEXT: %[[P:.*]] = addrspacecast i32* %p to i32 addrspace(4)*
; CHECK-NEXT: load i32, i32 addrspace(4)* %[[P]]
define internal i32 @inner(i32 addrspace(4)* nocapture %p, i32 %n) {
  %v = load i32, i32 addrspace(4)* %p
  %sum = add i32 %v, %n
  ret i32 %sum
}

; CHECK: define internal i32 @outer(i32* %p, i32 addrspace(4)* %q)
define internal i32 @outer(i32 addrspace(4)* %p, i32 addrspace(4)* %q) {
  %next = getelementptr i32, i32 addrspace(4)* %p, i32 1
  %a = call i32 @inner(i32 addrspace(4)* %next, i32 1)
  %b = load i32, i32 addrspace(4)* %q
  %c = add i32 %a, %b
  ret i32 %c
}

; The address space of null is unknown, and so is that of a pointer loaded from memory.
; CHECK: define internal void @unclear(i32 addrspace(4)* %p, i32 addrspace(4)* %q)
define internal void @unclear(i32 addrspace(4)* %p, i32 addrspace(4)* %q) {
  store i32 1, i32 addrspace(4)* %p
  store i32 1, i32 addrspace(4)* %q
  ret void
}

; CHECK: define void @kernel
define void @kernel(i32 addrspace(1)* %out, i32 addrspace(4)* addrspace(1)* %table, i1 %which) {
  %a = alloca [4 x i32]
  %b = alloca i32
  %first = getelementptr [4 x i32], [4 x i32]* %a, i32 0, i32 0
  %choice = select i1 %which, i32* %first, i32* %b
  %p = addrspacecast i32* %choice to i32 addrspace(4)*
  %s = addrspacecast i32 addrspace(3)* getelementptr ([4 x i32], [4 x i32] addrspace(3)* @shared, i32 0, i32 0) to i32 addrspace(4)*
  %o = addrspacecast i32 addrspace(1)* %out to i32 addrspace(4)*
; CHECK: call i32 @inner(i32* %{{.*}}, i32 2)
  %x = call i32 @inner(i32 addrspace(4)* %p, i32 2)
; The parameter remains generic if the calls pass different address spaces.
; CHECK: call i32 @outer(i32* %{{.*}}, i32 addrspace(4)* %s)
; CHECK: call i32 @outer(i32* %{{.*}}, i32 addrspace(4)* %o)
  %y = call i32 @outer(i32 addrspace(4)* %p, i32 addrspace(4)* %s)
  %z = call i32 @outer(i32 addrspace(4)* %p, i32 addrspace(4)* %o)
  %loaded = load i32 addrspace(4)*, i32 addrspace(4)* addrspace(1)* %table
  call void @unclear(i32 addrspace(4)* null, i32 addrspace(4)* %loaded)
  ret void
}
