; RUN: kclc-opt -run=kgpu-branch-fusion %s | FileCheck %s

; Merges arms that only differ in operands: PHIs select these for the common code.
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
declare i32 @llvm.opencl.get.global.id(i32)

; The merged code has only the flags and the alignment
; that all arms guarantee. An empty case keeps its edge.
; CHECK-LABEL: @neighbours(
; CHECK: switch i32 %way.x, label %end
; CHECK: = phi i32 [ -1, %left ], [ %w, %above ], [ 5, %far ]
; CHECK-NEXT: add i32 %x,
; CHECK-NEXT: getelementptr i32, i32 addrspace(1)* %p,
; CHECK-NEXT: load i32, {{.*}}, align 2{{$}}
; CHECK: br i1
; CHECK-NOT: load
; CHECK: store i32 0, {{.*}}, align 4
; CHECK-NOT: store
; CHECK: }
define void @neighbours(i32 addrspace(1)* %p, i32 %way, i32 %w) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %o = getelementptr i32, i32 addrspace(1)* %p, i32 %x
  %way.x = add i32 %way, %x
  switch i32 %way.x, label %end [ i32 0, label %left
                                  i32 1, label %above
                                  i32 2, label %far ]
left:
  %i = add nsw i32 %x, -1
  %pi = getelementptr inbounds i32, i32 addrspace(1)* %p, i32 %i
  %vi = load i32, i32 addrspace(1)* %pi, align 4, !invariant.load !0
  %ci = icmp eq i32 %vi, 7
  br i1 %ci, label %write.i, label %end
write.i:
  store i32 0, i32 addrspace(1)* %o
  br label %end
above:
  %j = add nuw i32 %x, %w
  %pj = getelementptr i32, i32 addrspace(1)* %p, i32 %j
  %vj = load i32, i32 addrspace(1)* %pj, align 2
  %cj = icmp eq i32 %vj, 7
  br i1 %cj, label %write.j, label %end
write.j:
  store i32 0, i32 addrspace(1)* %o
  br label %end
far:
  %k = add i32 %x, 5
  %pk = getelementptr i32, i32 addrspace(1)* %p, i32 %k
  %vk = load i32, i32 addrspace(1)* %pk, align 4
  %ck = icmp eq i32 %vk, 7
  br i1 %ck, label %write.k, label %end
write.k:
  store i32 0, i32 addrspace(1)* %o
  br label %end
end:
  ret void
}

; Not merged: the addresses are uniform, so each wave loads a single element.
; CHECK-LABEL: @shared(
; CHECK-COUNT-3: load i32
define void @shared(i32 addrspace(1)* %p) #0 {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  switch i32 %x, label %end [ i32 0, label %a
                              i32 1, label %b
                              i32 2, label %c ]
a:
  %pa = getelementptr i32, i32 addrspace(1)* %p, i32 3
  %va = load i32, i32 addrspace(1)* %pa
  %ca = icmp eq i32 %va, 7
  br i1 %ca, label %two, label %end
b:
  %pb = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %vb = load i32, i32 addrspace(1)* %pb
  %cb = icmp eq i32 %vb, 7
  br i1 %cb, label %two, label %end
c:
  %pc = getelementptr i32, i32 addrspace(1)* %p, i32 2
  %vc = load i32, i32 addrspace(1)* %pc
  %cc = icmp eq i32 %vc, 7
  br i1 %cc, label %two, label %end
two:
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ 1, %a ], [ 1, %b ], [ 1, %c ], [ 2, %two ]
  %o = getelementptr i32, i32 addrspace(1)* %p, i32 %x
  store i32 %r, i32 addrspace(1)* %o
  ret void
}

; Not merged: each wave executes one of the arms, whatever the lanes do in other cases.
; CHECK-LABEL: @separate(
; CHECK-COUNT-3: load i32
define void @separate(i32 addrspace(1)* %p, i32 %way) #0 {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  switch i32 %way, label %rest [ i32 0, label %a
                                 i32 1, label %b
                                 i32 2, label %c ]
a:
  %ia = add i32 %x, 3
  %pa = getelementptr i32, i32 addrspace(1)* %p, i32 %ia
  %va = load i32, i32 addrspace(1)* %pa
  %ca = icmp eq i32 %va, 7
  br i1 %ca, label %two, label %end
b:
  %ib = add i32 %x, 1
  %pb = getelementptr i32, i32 addrspace(1)* %p, i32 %ib
  %vb = load i32, i32 addrspace(1)* %pb
  %cb = icmp eq i32 %vb, 7
  br i1 %cb, label %two, label %end
c:
  %ic = add i32 %x, 2
  %pc = getelementptr i32, i32 addrspace(1)* %p, i32 %ic
  %vc = load i32, i32 addrspace(1)* %pc
  %cc = icmp eq i32 %vc, 7
  br i1 %cc, label %two, label %end
rest:
  %cr = icmp eq i32 %x, 9
  br i1 %cr, label %two, label %end
two:
  br label %end
end:
  %r = phi i32 [ 0, %rest ], [ 1, %a ], [ 1, %b ], [ 1, %c ], [ 2, %two ]
  %o = getelementptr i32, i32 addrspace(1)* %p, i32 %x
  store i32 %r, i32 addrspace(1)* %o
  ret void
}

; Not merged: an arm that branches into the loop would become another entry of it.
; CHECK-LABEL: @entry(
; CHECK-COUNT-3: load i32
define void @entry(i32 addrspace(1)* %p) {
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %is.a = icmp eq i32 %x, 5
  br i1 %is.a, label %a, label %loop
a:
  %pa = getelementptr i32, i32 addrspace(1)* %p, i32 %x
  %va = load i32, i32 addrspace(1)* %pa
  %ca = icmp eq i32 %va, 7
  br i1 %ca, label %end, label %loop
loop:
  %is.b = icmp eq i32 %x, 9
  br i1 %is.b, label %b, label %c
b:
  %ib = add i32 %x, 1
  %pb = getelementptr i32, i32 addrspace(1)* %p, i32 %ib
  %vb = load i32, i32 addrspace(1)* %pb
  %cb = icmp eq i32 %vb, 7
  br i1 %cb, label %end, label %loop
c:
  %ic = add i32 %x, 2
  %pc = getelementptr i32, i32 addrspace(1)* %p, i32 %ic
  %vc = load i32, i32 addrspace(1)* %pc
  %cc = icmp eq i32 %vc, 7
  br i1 %cc, label %end, label %loop
end:
  ret void
}
attributes #0 = { "kgpu.attr"="kernel" }
!0 = !{}
