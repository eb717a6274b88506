; Passes that only change operands have to report that, too: otherwise the pass manager would keep
; outdated analyses.
; RUN: kclc-opt -run=EarlySimplifyInstructions,KGPUEmulate,KGPUISelPrepare -debug-pass=Executions %s 2>&1 | FileCheck %s
target triple = "kgpu"

; CHECK:     Made Modification 'Early Simplify Instructions' on Function 'narrow_index'
define float @narrow_index(float addrspace(1)* %p, i32 %i) {
  %wide = sext i32 %i to i64
  %next = add nsw i64 %wide, 1
  %a = getelementptr inbounds float, float addrspace(1)* %p, i64 %next
  %x = load float, float addrspace(1)* %a
  ret float %x
}

; CHECK:     Made Modification 'Emulate Pavix BC instructions' on Function 'narrow_constant'
define i32* @narrow_constant(i32* %p) {
  %a = getelementptr i32, i32* %p, i64 1
  ret i32* %a
}

; CHECK:     Made Modification 'Instruction selection prepare for KGPU ' on Function 'constant_first'
define float @constant_first(float %x) {
  %m = call float @llvm.kgpu.max.f32(float -1.0, float %x)
  ret float %m
}
declare float @llvm.kgpu.max.f32(float, float)
