; Globals that the module's metadata assigns to registers: constants at a fixed position, and inputs
; that are defined before the kernel starts.
; RUN: kclc-llc -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@table = external global <4 x i32>
@input = external global <2 x float>

; CHECK: register: '[[INPUT:%[0-9]+]]', kind: RegIpMustVec
; CHECK-LABEL: bb.0
; CHECK: [[INPUT]]:fullrc, [[SECOND:%[0-9]+]]:fullrc = IFAKEMOV2ri {{[0-9]+}}, @input, 0
; CHECK-NEXT: EXTENDREGUSE [[INPUT]], 1
; CHECK-DAG: IADDrr {{%[0-9]+}}, $xc102_0, 1
; CHECK-DAG: $hw_a0_0 = IMOVAr
; CHECK-DAG: IMOVra $xc100_0, $hw_a0_0, 0, 549755813889
; CHECK-DAG: FADDrr [[SECOND]], {{.*}}, 1
define spir_kernel void @k(i32 addrspace(1)* %p, i32 %n, float %f) "kgpu.attr"="kernel" {
  %a = call i32 @llvm.kgpu.global.iget.reg.i32.p0v4i32(<4 x i32>* @table, i32 2, i32 1)
  %b = call i32 @llvm.kgpu.global.iget.reg.i32.p0v4i32(<4 x i32>* @table, i32 %n, i32 1)
  %c = call float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @input, i32 1, i32 1)
  %d = fadd float %c, %f
  %e = bitcast float %d to i32
  %s = add i32 %b, %a
  %t = xor i32 %s, %e
  store i32 %t, i32 addrspace(1)* %p
  ret void
}
declare i32 @llvm.kgpu.global.iget.reg.i32.p0v4i32(<4 x i32>*, i32, i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)

!kgpu.symbols.const = !{!0}
!kgpu.symbols.input = !{!1}
; Variable, category, number of components, position and flags, type.
!0 = !{<4 x i32>* @table, i32 1, i32 4, i64 4503599627370596, i32 4}
!1 = !{<2 x float>* @input, i32 4, i32 2, i64 0, i32 1}
