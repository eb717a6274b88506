; The scalar unit executes uniform code. One side of a divergent branch must not
; overwrite a uniform register that the other side still reads:
; dst[i] = 2 * (8 * group + 7) + i for even i.
; RUN: %compute --set=28=1 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --set=28=1 --trace %s | FileCheck %s --check-prefix=CODE
; CODE: shlg ur

; CHECK:      dst[0] = 14
; CHECK-NEXT: dst[1] = 28
; CHECK-NEXT: dst[63] = 90
; CHECK-NEXT: dst[64] = 94
; CHECK-NEXT: dst[127] = 249

define void @main() {
entry:
  %i = call i32 @item()
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  %g3 = shl i32 %group, 3
  %x = add i32 %g3, 7
  %xf = uitofp i32 %x to float
  store volatile float %xf, float addrspace(1)* %to
  %bit = and i32 %i, 1
  %odd = icmp ne i32 %bit, 0
  br i1 %odd, label %then, label %else
then:
  %z = load volatile float, float addrspace(1)* %to
  %u0 = add i32 %group, 3
  %u1 = call i32 @mix(i32 %u0, i32 2, i32 2, i32 1)
  %u2 = call i32 @mix(i32 %u1, i32 3, i32 3, i32 2)
  %u3 = call i32 @mix(i32 %u2, i32 4, i32 1, i32 3)
  %u4 = call i32 @mix(i32 %u3, i32 5, i32 2, i32 4)
  %u5 = call i32 @mix(i32 %u4, i32 1, i32 3, i32 5)
  %u6 = call i32 @mix(i32 %u5, i32 2, i32 1, i32 6)
  %u7 = call i32 @mix(i32 %u6, i32 3, i32 2, i32 7)
  %u8 = call i32 @mix(i32 %u7, i32 4, i32 3, i32 8)
  %u9 = call i32 @mix(i32 %u8, i32 5, i32 1, i32 9)
  %u10 = call i32 @mix(i32 %u9, i32 1, i32 2, i32 10)
  %u11 = call i32 @mix(i32 %u10, i32 2, i32 3, i32 11)
  %y = and i32 %u11, 255
  %a = add i32 %y, %i
  %af = uitofp i32 %a to float
  %az = fadd float %af, %z
  store volatile float %az, float addrspace(1)* %to
  br label %done
else:
  %w = load volatile float, float addrspace(1)* %to
  %b = add i32 %x, %i
  %bf = uitofp i32 %b to float
  %bw = fadd float %bf, %w
  store volatile float %bw, float addrspace(1)* %to
  br label %done
done:
  ret void
}

define internal i32 @mix(i32 %u, i32 %left, i32 %right, i32 %n) alwaysinline {
  %t = shl i32 %u, %left
  %s = lshr i32 %u, %right
  %r = add i32 %u, %n
  %p = xor i32 %s, %t
  %v = xor i32 %p, %r
  ret i32 %v
}
