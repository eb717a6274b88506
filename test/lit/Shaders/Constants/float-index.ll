; An index that is converted from a float needs a single conversion to the address
; register: dst[i] = table[3 / 128 * i].
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE
; CODE:     mov.f32s16
; CODE-NOT: mov.s32s16
; CODE:     end

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 2
; CHECK-NEXT: dst[64] = 2
; CHECK-NEXT: dst[127] = 3

@table = internal addrspace(2) constant [4 x float] [float 1.0, float 2.0, float 3.0, float 4.0]

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = fmul float %x, 0.0234375
  %n = fptosi float %y to i32
  %element = getelementptr [4 x float], [4 x float] addrspace(2)* @table, i32 0, i32 %n
  %z = load float, float addrspace(2)* %element
  call void @result(float %z)
  ret void
}
