; The tree traversal unit keeps its stack in r2 to r4. A shader that needs no registers
; above these has a higher occupancy.
; RUN: run-shader --head=%heads/compute.ll --assembly %s | FileCheck %s
; CHECK: dcl_num_full_scalar_regs {{[1-3].}};
; CHECK: tree_traversal r2.x, {{.*}}, r2.x,

define void @main() {
  %i = call i32 @item()
  %start = call i32 @llvm.kgpu.ttu.begin()
  %found = call <16 x i32> @llvm.kgpu.ttu(<3 x i32> <i32 1, i32 2, i32 3>, <4 x i32> <i32 1, i32 2, i32 3, i32 4>, <4 x i32> <i32 5, i32 6, i32 7, i32 8>, i32 %i, i32 1, i32 2, i32 3)
  %a = extractelement <16 x i32> %found, i32 0
  %b = extractelement <16 x i32> %found, i32 3
  %sum = add i32 %a, %b
  call void @llvm.kgpu.ttu.end(i32 %start)
  %x = uitofp i32 %sum to float
  call void @result(float %x)
  ret void
}
declare i32 @llvm.kgpu.ttu.begin()
declare void @llvm.kgpu.ttu.end(i32)
declare <16 x i32> @llvm.kgpu.ttu(<3 x i32>, <4 x i32>, <4 x i32>, i32, i32, i32, i32)
