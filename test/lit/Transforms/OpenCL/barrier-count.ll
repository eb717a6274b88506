; Reports an error if an optimisation duplicates a barrier of another front end.
; RUN: not kclc-opt -run=kgpu-count-barriers,loop-unroll,kgpu-check-barriers %s 2>&1 | FileCheck %s --check-prefix=COPIED
; RUN: kclc-opt -run=kgpu-count-barriers,loop-unroll,kgpu-check-barriers -disable-dup-barrier-detection %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-count-barriers,kgpu-check-barriers %s | FileCheck %s

; COPIED: llvm.opencl.barrier duped after optimization! (Before Opt 1 Aftar Opt 4)
; CHECK: call void @llvm.opencl.barrier(i32 1)
; CHECK-NOT: call.site.count

define void @f() {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  call void @llvm.opencl.barrier(i32 1)
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 4
  br i1 %more, label %loop, label %end
end:
  ret void
}

declare void @llvm.opencl.barrier(i32)
