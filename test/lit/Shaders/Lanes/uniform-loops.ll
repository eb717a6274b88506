; If an option enables it, the scalar unit computes the induction variable of a uniform
; loop. A loop with a divergent exit isn't changed, since its values differ between
; lanes.
; RUN: %compute %s | FileCheck %s
; RUN: %compute --set=28=1 --options=-uppf-phi %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 --options=-uppf-phi --trace %s | FileCheck %s --check-prefix=CODE
; It can also compute the exit condition.
; RUN: %compute --set=28=1 "--options=-uppf-phi -uppf-predicates" %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 "--options=-uppf-phi -uppf-predicates" --trace %s | FileCheck %s --check-prefix=BRANCH
; BRANCH: cmps{{.*}} up0.x, ur
; BRANCH: br {{.*}}p0.x, -
; BRANCH: {{ }}p0.x, r
; CODE: add.s ur{{.*}}, 0xffffffff
; CODE: br {{.*}}, -

; CHECK:      dst[0] = 66
; CHECK-NEXT: dst[1] = 77
; CHECK-NEXT: dst[63] = 175
; CHECK-NEXT: dst[64] = 136
; CHECK-NEXT: dst[127] = 227
define void @main() {
entry:
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %n = add i32 %group, 5
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  br label %loop
loop:
  %k = phi i32 [ 0, %entry ], [ %next, %loop ]
  %u = phi i32 [ %group, %entry ], [ %v, %loop ]
  %x = phi i32 [ %i, %entry ], [ %y, %loop ]
  %k2 = shl i32 %k, 2
  %w = xor i32 %u, %k2
  %v = add i32 %w, 3
  %y = add i32 %x, %v
  %yf = uitofp i32 %y to float
  store volatile float %yf, float addrspace(1)* %to
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  %rounds = and i32 %i, 3
  br label %parting
parting:
  %m = phi i32 [ 0, %done ], [ %m1, %parting ]
  %p = phi i32 [ %group, %done ], [ %p1, %parting ]
  %p0 = shl i32 %p, 1
  %p1 = xor i32 %p0, 5
  %m1 = add i32 %m, 1
  %again = icmp ule i32 %m1, %rounds
  br i1 %again, label %parting, label %end
end:
  %sum = add i32 %p1, %y
  %z = uitofp i32 %sum to float
  call void @result(float %z)
  ret void
}
