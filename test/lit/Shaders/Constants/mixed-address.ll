; The preamble computes an address from uniform values. Each of 32 steps uses the last
; one twice, which makes 2^32 paths through the expression. The low bits of the result
; are those that the steps return for 0.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE
; CODE: ldg.k
; CODE: shpe

; CHECK: dst[0] = 9
; CHECK: dst[127] = 9

define void @main() {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %x = call i32 @mix16(i32 %s)
  %y = call i32 @mix16(i32 %x)
  %offset = and i32 %y, 60
  %address = add i32 %s, %offset
  %p = inttoptr i32 %address to i32 addrspace(1)*
  %row = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %p, i32 0, i32 0, i32 16)
  %first = extractelement <4 x float> %row, i32 0
  call void @result(float %first)
  ret void
}

define internal i32 @mix(i32 %x) alwaysinline {
  %square = mul i32 %x, %x
  %y = xor i32 %square, 45
  ret i32 %y
}

define internal i32 @mix4(i32 %x) alwaysinline {
  %a = call i32 @mix(i32 %x)
  %b = call i32 @mix(i32 %a)
  %c = call i32 @mix(i32 %b)
  %d = call i32 @mix(i32 %c)
  ret i32 %d
}

define internal i32 @mix16(i32 %x) alwaysinline {
  %a = call i32 @mix4(i32 %x)
  %b = call i32 @mix4(i32 %a)
  %c = call i32 @mix4(i32 %b)
  %d = call i32 @mix4(i32 %c)
  ret i32 %d
}

declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
