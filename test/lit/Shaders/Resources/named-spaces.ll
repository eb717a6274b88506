; Two named address spaces represent the same buffer, according to the module's
; metadata: a store between two adjacent loads changes the result of the second one.
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1000
; CHECK-NEXT: dst[1] = 1000
; CHECK-NEXT: dst[63] = 1000
; CHECK-NEXT: dst[64] = 1000
; CHECK-NEXT: dst[127] = 1000

@first = external global i32
@second = external global i32

define void @main() {
  %i = call i32 @item()
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %a = inttoptr i32 %d to i32 addrspace(8388608)*
  %b = inttoptr i32 %d to i32 addrspace(8388609)*
  %even = and i32 %i, 126
  %odd = or i32 %even, 1
  %a0 = getelementptr i32, i32 addrspace(8388608)* %a, i32 %even
  %a1 = getelementptr i32, i32 addrspace(8388608)* %a, i32 %odd
  %b1 = getelementptr i32, i32 addrspace(8388609)* %b, i32 %odd
  %x0 = load i32, i32 addrspace(8388608)* %a0, align 4
  store i32 1000, i32 addrspace(8388609)* %b1, align 4
  %x1 = load i32, i32 addrspace(8388608)* %a1, align 4
  %none = and i32 %x0, 0
  %x = add i32 %x1, %none
  %result = sitofp i32 %x to float
  call void @result(float %result)
  ret void
}

!kgpu.named_addrspace.bases = !{!0, !1}
!0 = !{i32* @first}
!1 = !{i32* @second}
!kgpu.glsl.addrspace.alias.set = !{!2}
!2 = !{i32 8388608, i32 8388609}
