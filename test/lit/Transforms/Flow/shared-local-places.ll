; All lanes of a wave load the same address in local memory, so a branch on the value is uniform,
; and is kept. Divergent branches become selects, since the arms are mostly idle.
; RUN: kclc-opt -run=speculate-arms --chip=0x44021400 %s | FileCheck %s --check-prefixes=CHECK,ALIKE
; RUN: kclc-opt -run=speculate-arms --chip=0x44021400 -enable-enhance-ocl-uniform=0 %s | FileCheck %s --check-prefixes=CHECK,APART
; RUN: kclc-opt -run=speculate-arms --chip=0x07020000 %s | FileCheck %s --check-prefixes=CHECK,APART
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@place = internal unnamed_addr addrspace(3) global i32 undef

; CHECK-LABEL: @one(
; ALIKE:       br i1
; APART:       select
define float @one(float %x) {
  %n = load i32, i32 addrspace(3)* @place
  %c = icmp sgt i32 %n, 5
  br i1 %c, label %arm, label %end
arm:
  %a = fmul float %x, %x
  %b = fadd float %a, 1.0
  %d = fmul float %b, %x
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %d, %arm ]
  ret float %r
}

; CHECK-LABEL: @own(
; CHECK:       select
define float @own(float %x, i32 %i) {
  %p = getelementptr i32, i32 addrspace(3)* @place, i32 %i
  %n = load i32, i32 addrspace(3)* %p
  %c = icmp sgt i32 %n, 5
  br i1 %c, label %arm, label %end
arm:
  %a = fmul float %x, %x
  %b = fadd float %a, 1.0
  %d = fmul float %b, %x
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %d, %arm ]
  ret float %r
}
