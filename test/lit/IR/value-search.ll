; Each of 40 steps uses the previous one twice: a search
; that follows both uses wouldn't terminate in practice.
; RUN: kclc-opt -run=loop-unroll,simplifycfg,InstPatternMatch,kgpu-vector-replacement %s | FileCheck %s
; RUN: kclc-opt -run=loop-unroll,simplifycfg,kgpu-work-item-ranges,kgpu-unsigned-offsets %s | FileCheck %s
target datalayout = "e-p:64:64-p1:64:64-p2:64:64-p3:32:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; Conditions and factors, each of which could discard pixels on its own.
; CHECK-LABEL: @main(
; CHECK: call void @llvm.kgpu.kill(i1 %all.39)
; CHECK: call void @llvm.kgpu.kill(i1 %none)
define void @main(float %x, float %y) {
entry:
  %first = fcmp olt float %x, 1.0
  br label %step
step:
  %i = phi i32 [ 0, %entry ], [ %next, %step ]
  %product = phi float [ %x, %entry ], [ %square, %step ]
  %test = phi i1 [ %first, %entry ], [ %all, %step ]
  %scaled = fmul fast float %product, %y
  %square = fmul fast float %scaled, %product
  %limit = uitofp i32 %i to float
  %right = fcmp ogt float %x, %limit
  %below = fcmp ogt float %y, %limit
  %one = or i1 %test, %right
  %other = or i1 %test, %below
  %all = or i1 %one, %other
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 40
  br i1 %more, label %step, label %end, !llvm.loop !1
end:
  call void @llvm.kgpu.kill(i1 %all)
  %none = fcmp oeq float %square, 0.0
  call void @llvm.kgpu.kill(i1 %none)
  ret void
}

; The conditions of an access, and sums that are an index.
; CHECK-LABEL: @kernel(
; CHECK: br i1 %all.39
define void @kernel(i32 addrspace(1)* %out, i32 %w, i32 %h) "kgpu.attr"="kernel" {
entry:
  %array = alloca [64 x i32]
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %first = icmp slt i32 %x, %w
  br label %step
step:
  %i = phi i32 [ 0, %entry ], [ %next, %step ]
  %sum = phi i32 [ %w, %entry ], [ %twice, %step ]
  %test = phi i1 [ %first, %entry ], [ %all, %step ]
  %more.h = add nsw i32 %sum, %h
  %twice = add nsw i32 %more.h, %sum
  %end.x = sub i32 %w, %i
  %end.y = sub i32 %h, %i
  %in.x = icmp slt i32 %x, %end.x
  %in.y = icmp slt i32 %x, %end.y
  %one = and i1 %test, %in.x
  %other = and i1 %test, %in.y
  %all = and i1 %one, %other
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 40
  br i1 %more, label %step, label %last, !llvm.loop !1
last:
  br i1 %all, label %inside, label %end
inside:
  %element = getelementptr [64 x i32], [64 x i32]* %array, i32 0, i32 %twice
  store i32 %w, i32* %element
  %start = getelementptr [64 x i32], [64 x i32]* %array, i32 0, i32 0
  %v = load i32, i32* %start
  %index = sext i32 %w to i64
  %p = getelementptr inbounds i32, i32 addrspace(1)* %out, i64 %index
  store i32 %v, i32 addrspace(1)* %p
  %old = load i32, i32 addrspace(1)* %p
  ret void
end:
  ret void
}

declare void @llvm.kgpu.kill(i1)
declare i32 @llvm.opencl.get.global.id(i32)

!1 = distinct !{!1, !2}
!2 = !{!"llvm.loop.unroll.full"}
