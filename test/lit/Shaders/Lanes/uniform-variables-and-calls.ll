; The lanes of a wave share a variable across calls and branches. All of them load what
; some have stored, and neither a call nor the other side of a branch may clobber its
; register.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s
; Compute shaders of another language use the other register allocator.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t.ll
; RUN: run-shader --every-generation --head=%t.ll %s | FileCheck %s
; RUN: run-shader --every-generation --head=%t.ll -O0 %s | FileCheck %s

; Only the odd lanes add the last values: dst[i] = 7 * group + 3 + 4 + 107 + i % 2, and
; for them also group + 1000, which only they load.
; CHECK:      dst[0] = 114
; CHECK-NEXT: dst[1] = 1115
; CHECK-NEXT: dst[63] = 1115
; CHECK-NEXT: dst[64] = 121
; CHECK-NEXT: dst[127] = 1123

@shared = internal addrspace(5) global i32 undef
@base = internal addrspace(5) global i32 undef

; Contains a reduction, which needs a uniform register.
define internal i32 @parity(i32 %i) noinline {
  %sum = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %i)
  %none = icmp eq i32 %sum, 0
  %bit = select i1 %none, i32 2, i32 1
  %p = and i32 %i, %bit
  ret i32 %p
}

define internal void @increase(i32 %by) noinline {
  %old = load i32, i32 addrspace(5)* @shared
  %new = add i32 %old, %by
  store i32 %new, i32 addrspace(5)* @shared
  ret void
}

define void @main() {
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %first = mul i32 %group, 7
  store i32 %first, i32 addrspace(5)* @shared
  %more = add i32 %group, 1000
  store volatile i32 %more, i32 addrspace(5)* @base
  %p = call i32 @parity(i32 %i)
  call void @increase(i32 3)
  %odd = icmp ne i32 %p, 0
  br i1 %odd, label %then, label %else
else:
  %q = call i32 @parity(i32 %i)
  br label %end
then:
  call void @increase(i32 4)
  %q1 = call i32 @parity(i32 %i)
  call void @increase(i32 107)
  %b = load volatile i32, i32 addrspace(5)* @base
  %q2 = add i32 %q1, %b
  br label %end
end:
  %r = phi i32 [%q, %else], [%q2, %then]
  %last = load i32, i32 addrspace(5)* @shared
  %sum = add i32 %last, %r
  %y = uitofp i32 %sum to float
  call void @result(float %y)
  ret void
}
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
