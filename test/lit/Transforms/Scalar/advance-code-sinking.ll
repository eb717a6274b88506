; Sinks instructions to the path that uses them. A derivative needs the adjacent pixels, so it only
; moves past branches that all pixels take, such as one on a constant buffer.
; RUN: kclc-opt -run=AdvSink %s | FileCheck %s

; CHECK-LABEL: @derivatives(
; CHECK-NOT:  dsx
; CHECK:      together:
; CHECK-NEXT: %some = call float @llvm.kgpu.dsx.f32(float %u)
; CHECK-NEXT: %all = call float @llvm.kgpu.dsy.f32(float %u)
; CHECK:      apart:
define float @derivatives(float %u) {
entry:
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %x = extractelement <4 x float> %row, i32 0
  %same = fcmp olt float %x, 1.0
  %some = call float @llvm.kgpu.dsx.f32(float %u)
  %all = call float @llvm.kgpu.dsy.f32(float %u)
  br i1 %same, label %together, label %end
together:
  %other = fcmp olt float %all, 1.0
  br i1 %other, label %apart, label %end
apart:
  %square = fmul float %some, %some
  br label %end
end:
  %r = phi float [ 0.0, %entry ], [ %all, %together ], [ %square, %apart ]
  ret float %r
}

; Not moved: a pixel that is killed in between would be missing.
; CHECK-LABEL: @ending(
; CHECK-NEXT: entry:
; CHECK:      call float @llvm.kgpu.dsx
; CHECK:      together:
define float @ending(float %u) {
entry:
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %x = extractelement <4 x float> %row, i32 0
  %same = fcmp olt float %x, 1.0
  %slope = call float @llvm.kgpu.dsx.f32(float %u)
  %hole = fcmp olt float %u, 0.0
  call void @llvm.kgpu.kill(i1 %hole)
  br i1 %same, label %together, label %end
together:
  %square = fmul float %slope, %slope
  br label %end
end:
  %r = phi float [ 0.0, %entry ], [ %square, %together ]
  ret float %r
}

; Sinks into the branch, but neither into the loop nor to
; the join if that extends two live ranges instead of one.
; CHECK-LABEL: @normal(
; CHECK-NEXT: entry:
; CHECK-NEXT:   %sum = add
; CHECK-NEXT:   %looped = mul
; CHECK-NEXT:   br
; CHECK:      left:
; CHECK-NEXT:   %product = mul
; CHECK:      loop:
; CHECK:      end:
; CHECK-NEXT:   phi
; CHECK-NEXT:   %extended = zext
define i64 @normal(i32 %a, i32 %b, i1 %c) {
entry:
  %sum = add i32 %a, %b
  %product = mul i32 %a, %b
  %looped = mul i32 %a, %a
  %extended = zext i32 %b to i64
  br i1 %c, label %left, label %loop
left:
  %more = add i32 %product, %product
  br label %end
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %next = add i32 %i, %looped
  %done = icmp ugt i32 %next, 99
  br i1 %done, label %end, label %loop
end:
  %r = phi i32 [ %more, %left ], [ %next, %loop ]
  %both = add i32 %r, %sum
  %wide = zext i32 %both to i64
  %all = add i64 %wide, %extended
  ret i64 %all
}

declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare float @llvm.kgpu.dsx.f32(float)
declare float @llvm.kgpu.dsy.f32(float)
declare void @llvm.kgpu.kill(i1)
