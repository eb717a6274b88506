; In groups of 8 by 8 work-items, the four lanes of a quad are a square: the first lane
; reads (1, 1) from the last one, and vice versa. If the work-group has an odd side, the
; four are in a row.
; RUN: %compute %s | FileCheck %s
; RUN: sed "s/i32 8, i32 8,/i32 64, i32 1,/" %s > %t.ll
; RUN: %compute %t.ll | FileCheck %s --check-prefix=ROW
; A called function computes the same.
; RUN: sed "/define.*@own/s/{/noinline {/" %s > %t.called.ll
; RUN: %compute %t.called.ll | FileCheck %s

; CHECK:      dst[0] = 11
; CHECK-NEXT: dst[1] = 1001
; CHECK-NEXT: dst[63] = 7766
; CHECK-NEXT: dst[64] = 11
; CHECK-NEXT: dst[127] = 7766

; ROW:      dst[0] = 30
; ROW-NEXT: dst[1] = 1020

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 8, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %x = call i32 @own(i32 0)
  %y = call i32 @llvm.kgpu.get.packed.local.id(i32 1)
  %tens = mul i32 %x, 10
  %place = add i32 %tens, %y
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %opposite = xor i32 %lane, 3
  %seen = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %place, i32 %opposite, i32 0, i32 %place, i32 5, i32 %lane)
  %hundreds = mul i32 %place, 100
  %both = add i32 %hundreds, %seen
  %result = sitofp i32 %both to float

  %width = call i32 @llvm.opencl.get.local.size(i32 0)
  %rows = mul i32 %y, %width
  %local = add i32 %rows, %x
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %result, float addrspace(1)* %to, align 4
  ret void
}

define internal i32 @own(i32 %dimension) {
  %id = call i32 @llvm.opencl.get.local.id(i32 %dimension)
  ret i32 %id
}

declare i32 @llvm.kgpu.get.packed.local.id(i32)
declare i32 @llvm.kgpu.get.fiber.id()
declare i32 @llvm.opencl.get.local.size(i32)
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)

!kgpu.needs.tiling = !{!0}
!0 = !{i32 1}
