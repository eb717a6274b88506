; 64 work-items modify the same word of local memory. Groups of four adjacent lanes combine their
; operands first, and one of them executes the atomic operation. The result is the same.
; RUN: sed '$d' %s > %t.plain.ll
; RUN: run-shader --head=%S/../../Shaders/Inputs/compute.ll %t.plain.ll | FileCheck %s
; RUN: run-shader --head=%S/../../Shaders/Inputs/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%S/../../Shaders/Inputs/compute.ll --chip=0x06010000 %s | FileCheck %s
; RUN: cat %S/../../Shaders/Inputs/compute.ll %s | kclc-opt -run=inline,AtomicCoalesce | FileCheck %s --check-prefix=IR

; CHECK:      dst[0] = 3103
; CHECK-NEXT: dst[1] = 3103

; Not combined if adjacent lanes access different words, nor in a function, which may be called in
; divergent control flow.
; IR-LABEL: @main(
; IR:       atomicBB:
; IR-NEXT:  call i32 @llvm.atomic.load.add
; IR:       nextBB:
; IR-NEXT:  call void @llvm.kgpu.sub.group.barrier(i32 1, i32 5)
; IR:       atomicBB
; IR:       call i32 @llvm.atomic.load.umax
; IR:       {{^}}nextBB
; IR-NEXT:  call void @llvm.kgpu.sub.group.barrier(i32 1, i32 5)
; IR-NEXT:  %c = call

@sum = internal addrspace(3) global i32 undef
@largest = internal addrspace(3) global i32 undef
@apart = internal addrspace(3) global [4 x i32] undef

define internal void @add(i32 %x) noinline {
  call i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)* @sum, i32 %x)
  ret void
}

define void @main() {
entry:
  %i = call i32 @item()
  %l = and i32 %i, 63
  store i32 0, i32 addrspace(3)* @sum
  store i32 0, i32 addrspace(3)* @largest
  %own = and i32 %l, 3
  %place = getelementptr [4 x i32], [4 x i32] addrspace(3)* @apart, i32 0, i32 %own
  store i32 0, i32 addrspace(3)* %place
  call void @llvm.kstr.barrier(i32 1)
  %a = call i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)* @sum, i32 %l)
  %b = call i32 @llvm.atomic.load.umax.i32.p3i32(i32 addrspace(3)* @largest, i32 %l)
  %c = call i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)* %place, i32 %l)
  %odd = trunc i32 %i to i1
  br i1 %odd, label %more, label %done

more:
  call void @add(i32 %l)
  br label %done

done:
  call void @llvm.kstr.barrier(i32 1)
  %s = load i32, i32 addrspace(3)* @sum
  %m = load i32, i32 addrspace(3)* @largest
  %both = add i32 %s, %m
  %f = uitofp i32 %both to float
  call void @result(float %f)
  ret void
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.atomic.load.add.i32.p3i32(i32 addrspace(3)*, i32)
declare i32 @llvm.atomic.load.umax.i32.p3i32(i32 addrspace(3)*, i32)

!2000 = !{i32 64}
!kgpu.workgroup.size = !{!2000}
