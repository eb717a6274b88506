; A loop stores a half value, and full values reuse its register. Both are in a single
; pool, though only option 120 requests it. dst[i] = 7 * 4
; RUN: %compute --set=120=1 --options=-kgpu-force-ra=greedy -O=0 %s | FileCheck %s
; CHECK: dst[0] = 28
; CHECK: dst[127] = 28

define void @main() {
entry:
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %at = mul i32 %i, 4
  %a = add i32 %s, %at
  %p = inttoptr i32 %a to i16 addrspace(1)*
  %q = inttoptr i32 %a to i32 addrspace(1)*
  br label %loop
loop:
  %k = phi i32 [ 0, %entry ], [ %k1, %loop ]
  %t = phi i32 [ 0, %entry ], [ %t1, %loop ]
  store volatile i16 7, i16 addrspace(1)* %p
  %w = load volatile i32, i32 addrspace(1)* %q
  %x = load volatile i32, i32 addrspace(1)* %q
  %y = load volatile i32, i32 addrspace(1)* %q
  %z = load volatile i32, i32 addrspace(1)* %q
  %low = and i32 %w, 65535
  %wx = xor i32 %x, %y
  %wy = xor i32 %wx, %z
  %wz = xor i32 %wy, %w
  %lz = add i32 %low, %wz
  %t1 = add i32 %t, %lz
  %k1 = add i32 %k, 1
  %m = icmp ult i32 %k1, 4
  br i1 %m, label %loop, label %done
done:
  %f = uitofp i32 %t1 to float
  call void @result(float %f)
  ret void
}
