; The scalar unit computes 8 * group + 7. The odd lanes use it after the even ones have
; counted themselves in another uniform register.
; RUN: sed 's/i32 7, i32 15/i32 7, i32 11/' %heads/compute.ll > %t.ll
; RUN: run-shader --every-generation --set=28=1 --head=%t.ll %s | FileCheck %s
; RUN: %compute --set=28=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 --trace %s | FileCheck %s --check-prefix=CODE
; CODE: shlg ur

; CHECK:      dst[0] = 32
; CHECK-NEXT: dst[1] = 6
; CHECK-NEXT: dst[63] = 56
; CHECK-NEXT: dst[64] = 32
; CHECK-NEXT: dst[127] = 112

define void @main() {
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %g = shl i32 %group, 3
  %a = add i32 %g, 7
  %af = uitofp i32 %a to float
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store volatile float %af, float addrspace(1)* %to
  %bit = and i32 %i, 1
  %even = icmp eq i32 %bit, 0
  %even.one = zext i1 %even to i32
  br i1 %even, label %first, label %second
first:
  %x = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %even.one)
  br label %end
second:
  %y = xor i32 %a, %i
  br label %end
end:
  %r = phi i32 [%x, %first], [%y, %second]
  %f = uitofp i32 %r to float
  call void @result(float %f)
  ret void
}
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
