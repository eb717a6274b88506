; Profiling: a shader counts the work-items that execute each basic block, then, for
; each sequence of slow instructions, the cycles that it takes. Here 128 work-items
; execute seven iterations of the loop.
; RUN: run-shader --set=60=1 --set=44=1 --set=52=1 --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --set=60=1 --set=44=1 --set=52=1 --set=71=1 --head=%heads/compute.ll %s | FileCheck %s
; CHECK:      counter 0 = 128
; CHECK-NEXT: counter 1 = 896
; CHECK-NEXT: counter 2 = 128

; Profiling needs aliases of constant registers.
; RUN: not run-shader --set=60=1 --head=%heads/compute.ll %s 2>&1 | FileCheck %s --check-prefix=ALIAS
; ALIAS: alias.mem instructions must be enabled for shader profiling to work

; RUN: grep -v profile.buffer %s | not run-shader --set=60=1 --set=44=1 --set=52=1 --head=%heads/compute.ll /dev/stdin 2>&1 | FileCheck %s --check-prefix=BASE
; BASE: PROFILE_BUFFER_BASE_PTR pseudo-instruction is missing

@counters = external constant i32

define void @main() {
entry:
  %buffer = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @counters, i32 0, i32 1)
  %same = call i32 @llvm.kgpu.get.profile.buffer.base.i32.i32(i32 %buffer)
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %seven = call float @source(i32 7)
  %rounds = fptoui float %seven to i32
  br label %loop
loop:
  %n = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi float [ %x, %entry ], [ %root, %loop ]
  %more = fadd float %sum, 1.0
  %root = call float @llvm.sqrt.f32(float %more)
  %next = add i32 %n, 1
  %done = icmp uge i32 %next, %rounds
  br i1 %done, label %end, label %loop
end:
  call void @result(float %root)
  ret void
}

declare float @llvm.sqrt.f32(float)
declare i32 @llvm.kgpu.get.profile.buffer.base.i32.i32(i32)

; In constant component 3.
!kgpu.symbols.const = !{!0}
!0 = !{i32* @counters, i32 1, i32 1, i64 4503599627370499, i32 4}
