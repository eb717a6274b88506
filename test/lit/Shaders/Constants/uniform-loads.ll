; The scalar unit loads uniform rows and words. An option limits the number of these
; loads: dst[i] = src[4 * group + 1] * i + src[group] + src[4 * group].
; RUN: %compute %s --options=-PromoteAllLDCUBut=3 | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace --chip=0x44021400 --options=-PromoteAllLDCUBut=3 %s | FileCheck %s --check-prefix=CODE
; RUN: run-shader --head=%heads/compute.ll --trace --chip=0x44021400 --options=-PromoteAllLDCUBut=1 %s | FileCheck %s --check-prefix=ONE

; CODE-DAG: ldc.u32 ur
; CODE-DAG: ldg.f32 ur
; CODE-DAG: ldg.u32 ur
; ONE:      ldc.u32 ur
; ONE-NOT:  ldg{{.*}} ur

; CHECK:      dst[0] = 0
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 63
; CHECK-NEXT: dst[64] = 325
; CHECK-NEXT: dst[127] = 640

define void @main() {
  %i = call i32 @item()
  %x = uitofp i32 %i to float
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 %group, i32 0, i32 0)
  %a = extractelement <4 x float> %row, i32 1
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %from = getelementptr float, float addrspace(1)* %sp, i32 %group
  %b = load float, float addrspace(1)* %from, !invariant.load !0
  %ax = fmul float %a, %x
  %ab = fadd float %ax, %b
  ; The producer of the module has marked this load as uniform.
  %g4 = shl i32 %group, 2
  %word = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %g4), !kgpu.scalar.analysis.hint !1
  %bits = extractelement <1 x i32> %word, i32 0
  %c = bitcast i32 %bits to float
  %y = fadd float %ab, %c
  call void @result(float %y)
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
!0 = !{}
!1 = !{i32 4}
