; A complete kernel: its inputs, its arguments in constant
; registers, and its addresses with 32-bit and 64-bit pointers.
; RUN: kclc-llc -stop-after=finalize-isel -verify-machineinstrs -print-state %s | FileCheck %s
; RUN: kclc-llc -mtriple=kgpu_64 -stop-after=finalize-isel -verify-machineinstrs %s | FileCheck %s --check-prefix=WIDE

; CHECK: # @_CL_local_offset kind 28, 3 registers from $ur3_0
; CHECK: # @_CL_local_id kind 8, 3 registers from $r0_0
; CHECK: # vector_add(c): $xc80_0, 1 registers, passed 0
; CHECK: # vector_add(n): $xc83_0, 1 registers, passed 0

; CHECK: registerHints:
; CHECK-NEXT: register: '[[OFFSET:%[0-9]+]]', kind: RegConst, values: [ '$ur3_0' ]
; CHECK: register: '[[ID:%[0-9]+]]', kind: RegConst, values: [ '$r0_0' ]
; CHECK-LABEL: bb.0.entry:
; CHECK: [[ID]]:fullrc, {{.*}} = IFAKEMOV3ri {{[0-9]+}}, @_CL_local_id, 0
; CHECK-NEXT: [[OFFSET]]:ugprc, {{.*}} = IFAKEMOV3ri {{[0-9]+}}, @_CL_local_offset, 0
; CHECK-NEXT: EXTENDREGUSE2
; CHECK-NEXT: EXTENDREGUSE2
; CHECK-NEXT: [[C:%[0-9]+]]:fullrc = COPY $xc80_0
; CHECK-NEXT: [[A:%[0-9]+]]:fullrc = COPY $xc81_0
; CHECK-NEXT: [[B:%[0-9]+]]:fullrc = COPY $xc82_0
; CHECK-NEXT: [[N:%[0-9]+]]:fullrc = COPY $xc83_0
; CHECK-NEXT: [[I:%[0-9]+]]:fullrc = IADDrr [[OFFSET]], [[ID]], 1
; CHECK-NEXT: [[LESS:%[0-9]+]]:predrc = UCMP32rr [[I]], [[N]], 0, 16777217
; CHECK-NEXT: BRANCH [[LESS]], %bb.2, 17
; CHECK-LABEL: bb.1.then:
; CHECK: [[T:%[0-9]+]]:fullrc = ISHLri [[I]], 2,
; CHECK-NEXT: [[PA:%[0-9]+]]:fullrc = UADDrr [[A]], [[T]],
; CHECK-NEXT: [[X:%[0-9]+]]:fullrc = FLOADg [[PA]], 0, 1, 1
; CHECK: [[Y:%[0-9]+]]:fullrc = FLOADg
; CHECK-NEXT: [[S:%[0-9]+]]:fullrc = FADDrr [[X]], [[Y]], 1
; CHECK: [[PC:%[0-9]+]]:fullrc = UADDrr [[C]],
; CHECK-NEXT: FSTOREg [[PC]], 0, [[S]], $hw_null0_0, $hw_null0_0, $hw_null0_0, 1, 1
; CHECK-LABEL: bb.2.end:
; CHECK-NEXT: END 0

; 64-bit pointers have two registers, beginning with an even one. The last index is marked as
; unsigned. The carry doesn't depend on the sum.
; WIDE: COPY $xc86_0
; WIDE: ISHLri
; WIDE: FLOADg64
; WIDE: [[LOW:%[0-9]+]]:fullrc = IADDrr $xc80_0, [[INDEX:%[0-9]+]], 1
; WIDE-NEXT: [[ROOM:%[0-9]+]]:fullrc = NOTr $xc80_0, 1
; WIDE-NEXT: [[CARRY:%[0-9]+]]:fullrc = UCMP32rr [[INDEX]], [[ROOM]], 2, 1
; WIDE-NEXT: [[HIGH:%[0-9]+]]:fullrc = IADDrr [[CARRY]], $xc81_0, 1
; WIDE-NEXT: FSTOREg64 [[LOW]], [[HIGH]], 0,

@__kstr_gShaderLang = weak constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define spir_kernel void @vector_add(float addrspace(1)* %c, float addrspace(1)* %a, float addrspace(1)* %b, i32 %n) "kgpu.attr"="kernel" {
entry:
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %cmp = icmp ult i32 %i, %n
  br i1 %cmp, label %then, label %end

then:
  %pa = getelementptr float, float addrspace(1)* %a, i32 %i
  %x = load float, float addrspace(1)* %pa, align 4
  %pb = getelementptr float, float addrspace(1)* %b, i32 %i
  %y = load float, float addrspace(1)* %pb, align 4
  %s = fadd float %x, %y
  %pc = getelementptr inbounds float, float addrspace(1)* %c, i32 %i
  store float %s, float addrspace(1)* %pc, align 4
  br label %end

end:
  ret void
}

declare i32 @llvm.opencl.get.global.id(i32)
