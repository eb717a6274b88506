; The even lanes count themselves, which needs a uniform register, before the odd lanes
; load a variable from another one: dst[i] = 32 for even i, and (group + 7)^2 for odd i.
; Compute shaders of this language use the greedy allocator.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t.ll
; RUN: run-shader --every-generation --head=%t.ll %s | FileCheck %s

; CHECK:      dst[0] = 32
; CHECK-NEXT: dst[1] = 49
; CHECK-NEXT: dst[63] = 49
; CHECK-NEXT: dst[64] = 32
; CHECK-NEXT: dst[127] = 64

@shared = internal addrspace(5) global i32 undef

define void @main() {
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %a = add i32 %group, 7
  store volatile i32 %a, i32 addrspace(5)* @shared
  %bit = and i32 %i, 1
  %even = icmp eq i32 %bit, 0
  %even.one = zext i1 %even to i32
  br i1 %even, label %first, label %second
first:
  %x = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %even.one)
  br label %end
second:
  %b = load volatile i32, i32 addrspace(5)* @shared
  %y = mul i32 %b, %b
  br label %end
end:
  %r = phi i32 [%x, %first], [%y, %second]
  %f = uitofp i32 %r to float
  call void @result(float %f)
  ret void
}
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
