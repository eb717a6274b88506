; Replaces float arithmetic and comparisons with library calls, as an option requests.
; RUN: kclc-opt -run=kgpu-software-floats %s | FileCheck %s --check-prefixes=CHECK,PLAIN
; RUN: kclc-opt -run=kgpu-software-floats -replace-extra-for-fptest %s | FileCheck %s --check-prefixes=CHECK,TEST

; PLAIN:      call float @_Z6__faddff(float %x, float %y)
; PLAIN-NEXT: fcmp olt float
; TEST:       call float @_Z12__faddFPTestff(float %x, float %y)
; TEST-NEXT:  call i1 @_Z6__fcmpffb(float {{.*}}, float %y, i32 4)
; CHECK:      fadd <2 x float>
define i1 @f(float %x, float %y, <2 x float> %v, <2 x float>* %p) {
  %s = fadd float %x, %y
  %c = fcmp olt float %s, %y
  %w = fadd <2 x float> %v, %v
  store <2 x float> %w, <2 x float>* %p
  ret i1 %c
}
