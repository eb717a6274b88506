; Every lane stores a different value to a uniform variable, and loads the same one
; back. The registers with the values of the lanes have no other use.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 0
; CHECK-NEXT: dst[63] = 0
; CHECK-NEXT: dst[64] = 36864
; CHECK-NEXT: dst[127] = 36864

@shared = internal addrspace(5) global i32 undef

define void @main() {
  %i = call i32 @item()
  %own = mul i32 %i, 3
  store volatile i32 %own, i32 addrspace(5)* @shared
  %x = load volatile i32, i32 addrspace(5)* @shared
  %square = mul i32 %x, %x
  %f = uitofp i32 %square to float
  call void @result(float %f)
  ret void
}
