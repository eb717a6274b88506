; Atomic increments wrap to 0 after a limit, and decrements wrap from 0 to the limit,
; also through generic pointers.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 9
; CHECK-NEXT: dst[1] = 9
; CHECK-NEXT: dst[63] = 9

define void @main() {
  %i = call i32 @item()
  %own = and i32 %i, 63
  %base = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %all = inttoptr i32 %base to i32 addrspace(1)*
  %p = getelementptr i32, i32 addrspace(1)* %all, i32 %own
  %g = addrspacecast i32 addrspace(1)* %p to i32 addrspace(4)*
  store volatile i32 9, i32 addrspace(1)* %p
  %a = call i32 @llvm.kgpu.atomic.inc.range.i32.p4i32.i32(i32 addrspace(4)* %g, i32 9)
  %b = call i32 @llvm.kgpu.atomic.dec.range.i32.p4i32.i32(i32 addrspace(4)* %g, i32 9)
  %n = load volatile i32, i32 addrspace(1)* %p
  ; %a, %b and %n are 9, 0 and 9.
  %wrong = xor i32 %a, %n
  %none = or i32 %wrong, %b
  %r = add i32 %none, %n
  %f = sitofp i32 %r to float
  call void @result(float %f)
  ret void
}

declare i32 @llvm.kgpu.atomic.inc.range.i32.p4i32.i32(i32 addrspace(4)*, i32)
declare i32 @llvm.kgpu.atomic.dec.range.i32.p4i32.i32(i32 addrspace(4)*, i32)
