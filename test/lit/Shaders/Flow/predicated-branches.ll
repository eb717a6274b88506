; Option 32 predicates short branches, so that the wave executes both sides. No lane needs
; the sample, which would add at least 100.
; RUN: %compute --set=32=1 %s | FileCheck %s
; RUN: run-shader --set=32=1 --head=%heads/compute.ll --assembly %s | FileCheck %s --check-prefix=CODE

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 12
; CHECK-NEXT: dst[63] = 74
; CHECK-NEXT: dst[64] = 65
; CHECK-NEXT: dst[127] = 138

; CODE:      predf
; CODE:      predt
; CODE:      prede
; CODE:      predt
; CODE:      saml
; CODE:      prede
; CODE-NOT:  br

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %bit = and i32 %i, 1
  %is.odd = icmp eq i32 %bit, 1
  br i1 %is.odd, label %odd, label %even
odd:
  %more = fadd float %x, 1.000000e+01
  call void @result(float %more)
  br label %next
even:
  call void @result(float %x)
  br label %next
next:
  %y = call float @stored(i32 %i)
  %is.large = fcmp ogt float %y, 1.000000e+03
  br i1 %is.large, label %sample, label %end
sample:
  %uv = insertelement <2 x float> zeroinitializer, float %y, i32 0
  %texel = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 33, i32 2, i32 4, <2 x i32> <i32 3, i32 3>, i32 2, <2 x float> %uv, i32 0)
  %red = extractelement <4 x float> %texel, i32 0
  %hundred = fadd float %red, 1.000000e+02
  br label %end
end:
  %add = phi float [ 1.000000e+00, %next ], [ %hundred, %sample ]
  %sum = fadd float %y, %add
  call void @result(float %sum)
  ret void
}

; Returns dst[i].
define internal float @stored(i32 %i) alwaysinline {
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %from = getelementptr float, float addrspace(1)* %dp, i32 %i
  %x = load volatile float, float addrspace(1)* %from, align 4
  ret float %x
}

declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
