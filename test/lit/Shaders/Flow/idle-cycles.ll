; An intrinsic inserts idle cycles before each instruction, as an option does.
; RUN: run-shader --head=%heads/compute.ll --cycles %s | FileCheck %s
; CHECK: 5 work  35 nops

define void @main() {
  call void @llvm.kgpu.sf.nop.sync.for.func.enable()
  call void @result(float 1.0)
  ret void
}
declare void @llvm.kgpu.sf.nop.sync.for.func.enable()
