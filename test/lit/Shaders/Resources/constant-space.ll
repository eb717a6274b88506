; A named address space represents a constant buffer. That is read-only, so one lane
; loads the word for all others before they start.
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s

; CHECK: ldg.u32
; CHECK: stc.u32
; CHECK-NOT: ldg
; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 189

@buffer = external global i32

define void @main() {
  %i = call i32 @item()
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %b = inttoptr i32 %d to i32 addrspace(8388608)*
  %p = getelementptr i32, i32 addrspace(8388608)* %b, i32 3
  %x = load i32, i32 addrspace(8388608)* %p, align 4 ; 3.0
  %one = lshr i32 %x, 30
  %three = or i32 %one, 2
  %y = mul i32 %three, %i
  %result = sitofp i32 %y to float
  call void @result(float %result)
  ret void
}

!kgpu.named_addrspace.bases = !{!0}
!kglnext_cb_locations = !{!0}
!0 = !{i32* @buffer}
