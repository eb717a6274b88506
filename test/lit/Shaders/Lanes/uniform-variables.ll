; Uniform variables: scalars, and a vector of halves.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; @last is 1 after a loop that some lanes leave earlier than the one that stores it
; last.
; CHECK:      dst[0] = 4.5
; CHECK-NEXT: dst[1] = 5.5
; CHECK-NEXT: dst[63] = 67.5
; CHECK-NEXT: dst[64] = 71.5

@factor = internal addrspace(5) global float undef
@last = internal addrspace(5) global float undef
@pair = external addrspace(5) global <2 x half>

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %g = uitofp i32 %group to float
  store float %g, float addrspace(5)* @factor
  store <2 x half> <half 1.5, half 2.0>, <2 x half> addrspace(5)* @pair
  %more = icmp ugt i32 %group, 0
  %lane = and i32 %i, 7
  br label %loop
loop:
  %round = phi i32 [0, %0], [%next, %loop]
  %is.last = icmp eq i32 %round, 7
  %last = uitofp i1 %is.last to float
  store float %last, float addrspace(5)* @last
  %next = add i32 %round, 1
  %leaves = icmp uge i32 %round, %lane
  br i1 %leaves, label %behind, label %loop
behind:
  br i1 %more, label %later, label %end
later:
  %old = load float, float addrspace(5)* @factor
  %new = fmul float %old, 3.0
  store float %new, float addrspace(5)* @factor
  br label %end
end:
  %f = load float, float addrspace(5)* @factor
  %p = load <2 x half>, <2 x half> addrspace(5)* @pair
  %a = extractelement <2 x half> %p, i32 0
  %b = extractelement <2 x half> %p, i32 1
  %c = fadd half %a, %b
  %d = fpext half %c to float
  %s = fadd float %x, %f
  %one = load float, float addrspace(5)* @last
  %d1 = fadd float %d, %one
  %r = fadd float %s, %d1
  call void @result(float %r)
  ret void
}
