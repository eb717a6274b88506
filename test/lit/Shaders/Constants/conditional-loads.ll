; The driver marks loads from memory that nobody writes. Where another load on every
; way shows that the memory is there, the preamble does those under a condition, too:
; dst[i] = 1, and for odd i 2 * 60 more.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --cycles %s | FileCheck %s --check-prefix=COST

; Nothing but the store is left.
; COST: 1 mem

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 121
; CHECK-NEXT: dst[63] = 121
; CHECK-NEXT: dst[64] = 1

define void @main() {
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %p1 = getelementptr float, float addrspace(1)* %sp, i32 1
  %a = load float, float addrspace(1)* %p1, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  %odd = trunc i32 %i to i1
  br i1 %odd, label %more, label %end

more:
  %p2 = getelementptr float, float addrspace(1)* %sp, i32 2
  %p60 = getelementptr float, float addrspace(1)* %sp, i32 60
  %b = load float, float addrspace(1)* %p2, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  %c = load float, float addrspace(1)* %p60, align 4, !read_only_global_uniform_load !0, !invariant.load !0
  %bc = fmul float %b, %c
  %abc = fadd float %a, %bc
  br label %end

end:
  %r = phi float [ %a, %0 ], [ %abc, %more ]
  call void @result(float %r)
  ret void
}

!0 = !{}
