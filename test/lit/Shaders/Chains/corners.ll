; Each lane emits one vertex: the corners of a triangle become triangles, two in the
; first primitive and one in the second.
; RUN: run-shader --every-generation %S/vertex.ll %s %S/colours.ll | FileCheck %s
; RUN: run-shader --every-generation -O0 %S/vertex.ll %s %S/colours.ll | FileCheck %s

; CHECK:      position[0] = -0.9 -0.9 0 1
; CHECK-NEXT: position[1] = 0 -0.9 0 1
; CHECK-NEXT: position[2] = -0.9 0 0 1
; CHECK-NEXT: position[3] = 0.9 -0.9 0 1
; CHECK:      BBBBCCCC
; CHECK-NEXT: BBB.CCC.
; CHECK-NEXT: BB..CC..
; CHECK-NEXT: B...C...
; CHECK-NEXT: ...M....
; CHECK-NEXT: ..MM....
; CHECK-NEXT: .MMM....
; CHECK-NEXT: MMMM....

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 2, i32 15, i32 0, i32 0>
@__kstr_GSMetaInfo = constant <6 x i32> <i32 1, i32 3, i32 3, i32 3, i32 0, i32 6>
@header = external constant i32
@primitive = external constant i32
@position = external global <4 x float>
@colour = external global <4 x float>
@flags = external global i32

define void @main() {
entry:
  call void @llvm.kstr.barrier(i32 1)
  %h = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @header, i32 0, i32 1)
  %id = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @primitive, i32 0, i32 1)
  %own = and i32 %h, 255
  %in.group = lshr i32 %h, 8
  %first = mul i32 %in.group, 48
  %num.corners = sub i32 2, %id
  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @flags, i32 0, i32 0, i32 1)
  br label %corner

corner:
  %corner.no = phi i32 [ 0, %entry ], [ %next.corner, %end.strip ]
  %emitted = phi i32 [ 0, %entry ], [ %now.emitted, %end.strip ]
  %at = call <4 x float> @load(i32 %first, i32 %corner.no)
  br label %vertex

vertex:
  %k = phi i32 [ 0, %corner ], [ %next.k, %emit.end ]
  %count = phi i32 [ %emitted, %corner ], [ %now.emitted, %emit.end ]
  %sum = add i32 %corner.no, %k
  %other.no = urem i32 %sum, 3
  %other = call <4 x float> @load(i32 %first, i32 %other.no)
  %both = fadd <4 x float> %at, %other
  %middle = fmul <4 x float> %both, <float 0.5, float 0.5, float 0.5, float 0.5>
  %is.own = icmp eq i32 %count, %own
  br i1 %is.own, label %emit, label %emit.end

emit:
  %x = extractelement <4 x float> %middle, i32 0
  %y = extractelement <4 x float> %middle, i32 1
  %p0 = insertelement <4 x float> <float undef, float undef, float 0.0, float 1.0>, float %x, i32 0
  %p1 = insertelement <4 x float> %p0, float %y, i32 1
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @position, <4 x float> %p1, i32 0, i32 4)
  %red = uitofp i32 %id to float
  %green = uitofp i32 %corner.no to float
  %c0 = insertelement <4 x float> <float undef, float undef, float 1.0, float 1.0>, float %red, i32 0
  %c1 = insertelement <4 x float> %c0, float %green, i32 1
  call void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @colour, <4 x float> %c1, i32 0, i32 4)
  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @flags, i32 1, i32 0, i32 1)
  br label %emit.end

emit.end:
  %now.emitted = add i32 %count, 1
  %next.k = add i32 %k, 1
  %has.more = icmp ult i32 %next.k, 3
  br i1 %has.more, label %vertex, label %cut

cut:
  %is.last = icmp eq i32 %count, %own
  br i1 %is.last, label %mark, label %end.strip

mark:
  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @flags, i32 3, i32 0, i32 1)
  br label %end.strip

end.strip:
  %next.corner = add i32 %corner.no, 1
  %has.corner = icmp ult i32 %next.corner, %num.corners
  br i1 %has.corner, label %corner, label %done

done:
  ret void
}

define internal <4 x float> @load(i32 %first, i32 %vertex) alwaysinline {
  %offset = shl i32 %vertex, 4
  %place = add i32 %first, %offset
  %from = inttoptr i32 %place to i32*
  %v = call <4 x float> @llvm.kgpu.fldlw.v4f32(i32* %from, i32 0)
  ret <4 x float> %v
}

declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare <4 x float> @llvm.kgpu.fldlw.v4f32(i32*, i32)
declare void @llvm.kgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0i32.i32(i32*, i32, i32, i32)

!kgpu.symbols.input = !{!0, !1}
!kgpu.symbols.output = !{!2, !3, !4}
!0 = !{i32* @header, i32 4, i32 1, i64 4503599627370496, i32 42500}
!1 = !{i32* @primitive, i32 4, i32 1, i64 4503599627370497, i32 35844}
!2 = !{<4 x float>* @position, i32 5, i32 4, i64 0, i32 38948}
!3 = !{<4 x float>* @colour, i32 3, i32 4, i64 4, i32 36}
; 4 + 256 * 167
!4 = !{i32* @flags, i32 5, i32 1, i64 8, i32 42756}
