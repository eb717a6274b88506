; An exclusive store returns whether it succeeded, in the register after a copy of the address. The
; blocks of the loop remain unchanged.
; RUN: kclc-llc -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s
; RUN: kclc-llc -mtriple=kgpu_64 -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s --check-prefix=WIDE

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; CHECK-LABEL: name: increment
; CHECK: [[OLD:%[0-9]+]]:fullrc = ILOADXg [[P:%[0-9]+]], 0, 1, 1
; CHECK-NEXT: [[NEW:%[0-9]+]]:fullrc = IADDri [[OLD]], 1, 1
; CHECK-NEXT: [[COPY:%[0-9]+]]:fullrc = FMOVrr [[P]], 1
; CHECK-NEXT: [[DONE:%[0-9]+]]:fullrc = ISTOREXg [[COPY]], 0, [[NEW]], $hw_null0_0, $hw_null0_0, $hw_null0_0, 1, 4097
; CHECK-NEXT: [[TEST:%[0-9]+]]:predrc = ICMP32ri [[DONE]], 1, 4, 16777217
; CHECK-NEXT: BRANCH [[TEST]],

; WIDE: ILOADXg64 [[LOW:%[0-9]+]], [[HIGH:%[0-9]+]], 0, 1, 1
; WIDE: {{%[0-9]+}}:fullrc = ISTOREXg64
define spir_kernel void @increment(i32 addrspace(1)* %p) "kgpu.attr"="kernel" {
entry:
  br label %retry
retry:
  %old = call i32 @llvm.kgpu.Ldx.i32.p1i32.i32.i32(i32 addrspace(1)* %p, i32 0, i32 0)
  %new = add i32 %old, 1
  %done = call i1 @llvm.kgpu.Stx.i1.p1i32.i32.i32.i32(i32 addrspace(1)* %p, i32 %new, i32 0, i32 0)
  br i1 %done, label %end, label %retry
end:
  ret void
}

; CHECK-LABEL: name: share
; CHECK: FENCEggpu 1
; CHECK-NEXT: ISTORETHRg
; CHECK-NEXT: FENCEgwgpu 1
define spir_kernel void @share(i32 addrspace(1)* %p, i32 %x) "kgpu.attr"="kernel" {
  call void @llvm.kgpu.stthr.p1i32.i32.i32.i32(i32 addrspace(1)* %p, i32 %x, i32 7, i32 2)
  ret void
}
declare i32 @llvm.kgpu.Ldx.i32.p1i32.i32.i32(i32 addrspace(1)*, i32, i32)
declare i1 @llvm.kgpu.Stx.i1.p1i32.i32.i32.i32(i32 addrspace(1)*, i32, i32, i32)
declare void @llvm.kgpu.stthr.p1i32.i32.i32.i32(i32 addrspace(1)*, i32, i32, i32)
