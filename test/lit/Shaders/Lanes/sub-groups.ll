; The size, the count and the index of sub-groups differ between chips, but these
; combinations don't: dst[i] = 1000 * (items of the group / 64) + the item's index in
; its group.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1000
; CHECK-NEXT: dst[1] = 1001
; CHECK-NEXT: dst[63] = 1063
; CHECK-NEXT: dst[64] = 1000
; CHECK-NEXT: dst[127] = 1063

define void @main() {
  %i = call i32 @item()
  %size = call i32 @llvm.kgpu.get.subgroup.size.i32()
  %most = call i32 @llvm.kgpu.get.max.sub.group.size()
  %count = call i32 @llvm.kgpu.get.num.sub.groups()
  %index = call i32 @llvm.kgpu.get.sub.group.id()
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %before = mul i32 %index, %size
  %local = add i32 %before, %lane
  %items = mul i32 %count, %most
  %groups = lshr i32 %items, 6
  %high = mul i32 %groups, 1000
  %sum = add i32 %high, %local
  ; Only the second element is the same in all lanes.
  %x = sitofp i32 %lane to float
  %mixed = insertelement <2 x float> <float undef, float 1.0>, float %x, i32 0
  %equal = call i1 @llvm.kgpu.subgroup.fallequal.v2f32(<2 x float> %mixed)
  %wrong = zext i1 %equal to i32
  %number = add i32 %sum, %wrong
  %result = sitofp i32 %number to float
  call void @result(float %result)
  ret void
}

declare i32 @llvm.kgpu.get.subgroup.size.i32()
declare i32 @llvm.kgpu.get.max.sub.group.size()
declare i32 @llvm.kgpu.get.num.sub.groups()
declare i32 @llvm.kgpu.get.sub.group.id()
declare i32 @llvm.kgpu.get.fiber.id()
declare i1 @llvm.kgpu.subgroup.fallequal.v2f32(<2 x float>)
