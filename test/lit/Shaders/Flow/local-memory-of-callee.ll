; Two variables in local memory that only a callee uses. They don't overlap, and the
; shader reserves enough memory for both. Each work-item loads what the one at the other
; end of the group has stored: 10 times its index, and 1000.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1630
; CHECK-NEXT: dst[1] = 1620
; CHECK-NEXT: dst[63] = 1000
; CHECK-NEXT: dst[64] = 1630

@tens = internal addrspace(3) global [64 x i32] undef
@thousands = internal addrspace(3) global [64 x i32] undef

define internal i32 @exchange(i32 %i) noinline {
  %ten = mul i32 %i, 10
  %a = getelementptr [64 x i32], [64 x i32] addrspace(3)* @tens, i32 0, i32 %i
  %b = getelementptr [64 x i32], [64 x i32] addrspace(3)* @thousands, i32 0, i32 %i
  store i32 %ten, i32 addrspace(3)* %a
  store i32 1000, i32 addrspace(3)* %b
  call void @llvm.kstr.barrier(i32 1)
  %other = sub i32 63, %i
  %c = getelementptr [64 x i32], [64 x i32] addrspace(3)* @tens, i32 0, i32 %other
  %d = getelementptr [64 x i32], [64 x i32] addrspace(3)* @thousands, i32 0, i32 %other
  %x = load i32, i32 addrspace(3)* %c
  %y = load i32, i32 addrspace(3)* %d
  %sum = add i32 %x, %y
  ret i32 %sum
}

define void @main() {
  %item = call i32 @item()
  %i = and i32 %item, 63
  %sum = call i32 @exchange(i32 %i)
  %f = uitofp i32 %sum to float
  call void @result(float %f)
  ret void
}

declare void @llvm.kstr.barrier(i32)
