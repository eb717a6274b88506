; Unrolls loops with texture reads, as options and metadata of the driver request.
; RUN: kclc-opt -run=kgpu-unroll-plan,loop-unroll %s | FileCheck %s
; RUN: kclc-opt -run=kgpu-unroll-plan,loop-unroll -enable-sorrel2-unroll-wa %s | FileCheck %s --check-prefix=LEFT
; RUN: kclc-opt -run=kgpu-unroll-plan,loop-unroll -complete-loop-def-unroll-tresh=2 %s | FileCheck %s --check-prefix=FEW
; RUN: kclc-opt -run=kgpu-unroll-plan,loop-unroll -complete-loop-def-unroll-tresh=1 %s | FileCheck %s --check-prefix=LEFT
; RUN: sed 's/^!0 =/!kglnext_enable_bgpr = !{}\n&/' %s > %t.ll
; RUN: kclc-opt -run=kgpu-unroll-plan,loop-unroll %t.ll | FileCheck %s --check-prefix=BANKS
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; Five iterations with four reads each, and a loop-invariant value.
; CHECK-LABEL: @reads(
; CHECK-COUNT-20: call <4 x float> @llvm.kgpu.fsample
; LEFT-LABEL: @reads(
; LEFT-COUNT-4: call <4 x float> @llvm.kgpu.fsample
; LEFT-NOT: call <4 x float>
; FEW-LABEL: @reads(
; FEW-COUNT-20: call <4 x float> @llvm.kgpu.fsample
define void @reads(<4 x float>* %p, float %y) {
entry:
  %start = fadd float %y, %y
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %x = uitofp i32 %i to float
  %u = fadd float %x, %start
  %at = insertelement <2 x float> zeroinitializer, float %u, i32 0
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 0)
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 1)
  %c = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 2)
  %d = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 3)
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %b, <4 x float>* %p
  store volatile <4 x float> %c, <4 x float>* %p
  store volatile <4 x float> %d, <4 x float>* %p
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 5
  br i1 %more, label %loop, label %end
end:
  ret void
}

; Too long for full unrolling, unless the results are in additional register banks.
; CHECK-LABEL: @long(
; CHECK-COUNT-1: call <4 x float> @llvm.kgpu.fsample
; CHECK-NOT: call <4 x float>
; CHECK-LABEL: @hint(
; LEFT-LABEL: @long(
; BANKS-LABEL: @long(
; BANKS-COUNT-28: call <4 x float> @llvm.kgpu.fsample
; BANKS-LABEL: @hint(
define void @long(<4 x float>* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %x = uitofp i32 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %a = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 0)
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  store volatile <4 x float> %a, <4 x float>* %p
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 28
  br i1 %more, label %loop, label %end
end:
  ret void
}

; Metadata requests a factor of three.
; CHECK-COUNT-3: store volatile
; CHECK-NOT: store volatile
define void @hint(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  store volatile i32 %i, i32* %p
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 9
  br i1 %more, label %loop, label %end, !llvm.loop !0
end:
  ret void
}
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
!0 = distinct !{!0, !1}
!1 = !{!"llvm.loop.unroll.partial", i32 3}
