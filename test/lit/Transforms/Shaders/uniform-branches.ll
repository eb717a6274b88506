; A branch on a value of a constant buffer is uniform, so a marked derivative can remain after it.
; After a branch on a coordinate, it is hoisted.
; RUN: kclc-opt -run=kgpu-quad-operations %s | FileCheck %s

; CHECK-LABEL: @main(
; CHECK:      entry:
; CHECK-NEXT: %row = call
; CHECK-NEXT: extractelement
; CHECK-NEXT: %same = fcmp
; CHECK-NEXT: %v = call
; CHECK-NEXT: %other = fcmp
; CHECK-NEXT: br i1 %same
; CHECK:      together:
; CHECK-NEXT: %stays = call float @llvm.kgpu.dsx.f32(float %u)
; CHECK-NEXT: %moves = call float @llvm.kgpu.dsy.f32(float %u)
; CHECK-NEXT: br i1 %other
define float @main(float %u) {
entry:
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %x = extractelement <4 x float> %row, i32 0
  %same = fcmp olt float %x, 1.0
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> zeroinitializer)
  %other = fcmp olt float %v, 1.0
  br i1 %same, label %together, label %end
together:
  %stays = call float @llvm.kgpu.dsx.f32(float %u), !kngc.might.hoist !0
  br i1 %other, label %apart, label %end
apart:
  %moves = call float @llvm.kgpu.dsy.f32(float %u), !kngc.might.hoist !0
  br label %end
end:
  %r = phi float [ 0.0, %entry ], [ %stays, %together ], [ %moves, %apart ]
  ret float %r
}

; A PHI of uniform branches and the trip count of a loop are uniform, too. They aren't if an
; incoming value differs between pixels.
; CHECK-LABEL: @joined(
; CHECK:      last:
; CHECK-NEXT: %stays = call
; CHECK-LABEL: @apart(
; CHECK:      end:
; CHECK:      %moves = call
; CHECK-NEXT: br i1 %c
define float @joined(float %u) {
entry:
  %row = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 0)
  %x = extractelement <4 x float> %row, i32 0
  %y = extractelement <4 x float> %row, i32 1
  %same = fcmp olt float %x, 1.0
  br i1 %same, label %first, label %loop
first:
  br label %loop
loop:
  %sum = phi float [ 0.0, %entry ], [ %y, %first ], [ %next, %loop ]
  %next = fadd float %sum, %x
  %more = fcmp olt float %next, 9.0
  br i1 %more, label %loop, label %end
end:
  %odd = fcmp olt float %sum, 8.5
  br i1 %odd, label %last, label %out
last:
  %stays = call float @llvm.kgpu.dsx.f32(float %u), !kngc.might.hoist !0
  br label %out
out:
  %r = phi float [ 0.0, %end ], [ %stays, %last ]
  ret float %r
}
define float @apart(float %u) {
entry:
  %v = call float @llvm.kgpu.interp.f32(i32 2, i32 4, i32 0, <2 x float> zeroinitializer)
  %other = fcmp olt float %v, 1.0
  br i1 %other, label %first, label %end
first:
  br label %end
end:
  %c = phi i1 [ false, %entry ], [ true, %first ]
  br i1 %c, label %last, label %out
last:
  %moves = call float @llvm.kgpu.dsx.f32(float %u), !kngc.might.hoist !0
  br label %out
out:
  %r = phi float [ 0.0, %end ], [ %moves, %last ]
  ret float %r
}

declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare float @llvm.kgpu.interp.f32(i32, i32, i32, <2 x float>)
declare float @llvm.kgpu.dsx.f32(float)
declare float @llvm.kgpu.dsy.f32(float)
!0 = !{}
