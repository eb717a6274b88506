; If the shader reads a word on every path, that word exists, and the preamble may read
; more of its row. Memory that is only read conditionally may not exist: the bits of
; scale are no address. dst[i] = src[1], + src[2] for odd i, + the word at that address
; if i > 900.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not=ldg
; CODE: ldg.k

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 3
; CHECK-NEXT: dst[64] = 1
; CHECK-NEXT: dst[127] = 3

define void @main() {
entry:
  %i = call i32 @item()
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to i32 addrspace(1)*
  ; Operands: address, offset, start, size.
  %always = call <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)* %sp, i32 4, i32 0, i32 4)
  %x = extractelement <1 x float> %always, i32 0
  %bit = and i32 %i, 1
  %odd = icmp ne i32 %bit, 0
  br i1 %odd, label %then, label %next
then:
  %more = call <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)* %sp, i32 8, i32 0, i32 4)
  %y = extractelement <1 x float> %more, i32 0
  br label %next
next:
  %a = phi float [ 0.0, %entry ], [ %y, %then ]
  %far = icmp ugt i32 %i, 900
  br i1 %far, label %missing, label %done
missing:
  %k = call i32 @llvm.kgpu.global.iget.reg.i32.p0f32(float* @scale, i32 0, i32 1)
  %mp = inttoptr i32 %k to i32 addrspace(1)*
  %nothing = call <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)* %mp, i32 0, i32 0, i32 4)
  %z = extractelement <1 x float> %nothing, i32 0
  br label %done
done:
  %b = phi float [ 0.0, %next ], [ %z, %missing ]
  %xa = fadd float %x, %a
  %r = fadd float %xa, %b
  call void @result(float %r)
  ret void
}
declare i32 @llvm.kgpu.global.iget.reg.i32.p0f32(float*, i32, i32)
declare <1 x float> @llvm.kgpu.load.readonly.memory.v1f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
