; Which passes a small shader takes depends on its language. It ends where
; the global register allocator should run, so only their order counts here.
; RUN: not kclc-llc -fixed-pipeline -debug-pass=Structure %s 2>&1 \
; RUN:   | FileCheck %s --implicit-check-not="Local Address Allocation"
; RUN: sed "s/i32 15/i32 11/" %s > %t.ll
; RUN: not kclc-llc -fixed-pipeline -debug-pass=Structure %t.ll 2>&1 \
; RUN:   | FileCheck %s --check-prefixes=DX,CHECK

; CHECK:      KGPU Instruction selection
; DX-NEXT:    Local Address Allocation
; CHECK-NEXT: KGPU Peephole Optimizer
; CHECK-NEXT: Remove dead machine instructions
; CHECK-NEXT: KGPU Post Scheduler Fixups Pass
; CHECK-NEXT: fast live variables analysis for KGPU
; CHECK-NEXT: Const Register Allocation
; CHECK:      Register Rewrite
; CHECK:      Prologue/Epilogue Insertion
; CHECK-NEXT: KGPU pre-emit pass
; CHECK-NEXT: KGPU last input read
; CHECK-NEXT: KGPU Pre Latency Pass
; CHECK:      KGPU module pass encoder

@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

define void @main() {
  ret void
}
