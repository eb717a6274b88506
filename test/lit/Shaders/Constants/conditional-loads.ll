; The driver marks loads from read-only memory. The preamble also executes conditional
; ones, if another load on every path reaches at least as far. Memory after that may not
; exist, such as word 200: dst[i] = 60, and for odd i 2 * 30 more.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --cycles %s | FileCheck %s --check-prefix=COST

; Only the store is left.
; COST: 1 mem

; CHECK:      dst[0] = 60
; CHECK-NEXT: dst[1] = 120
; CHECK-NEXT: dst[63] = 120
; CHECK-NEXT: dst[64] = 60

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %p60 = getelementptr float, float addrspace(1)* %sp, i32 60
  %a = load float, float addrspace(1)* %p60, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  %odd = trunc i32 %i to i1
  br i1 %odd, label %more, label %next

more:
  %p30 = getelementptr float, float addrspace(1)* %sp, i32 30
  %p2 = getelementptr float, float addrspace(1)* %sp, i32 2
  %b = load float, float addrspace(1)* %p30, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  %c = load float, float addrspace(1)* %p2, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  %bc = fmul float %b, %c
  %abc = fadd float %a, %bc
  br label %next

next:
  %r = phi float [ %a, %0 ], [ %abc, %more ]
  %long = fcmp ogt float %a, 200.0
  br i1 %long, label %far, label %end

far:
  %p200 = getelementptr float, float addrspace(1)* %sp, i32 200
  %d = load float, float addrspace(1)* %p200, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  br label %end

end:
  %x = phi float [ %r, %next ], [ %d, %far ]
  call void @result(float %x)
  ret void
}

!0 = !{}
