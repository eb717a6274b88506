; What simpler instructions of the GPU do.
; RUN: sed "s/@clamp/@main/" %s | kclc-opt -run=InstPatternMatch,adce | FileCheck %s --check-prefix=CLAMP
; RUN: sed "s/@clamp/@main/" %s >%t.ll && echo "!spirv_preserve_nan = !{}" >>%t.ll
; RUN: kclc-opt -run=InstPatternMatch,adce <%t.ll | FileCheck %s --check-prefix=NAN
; RUN: sed "s/@discard/@main/" %s | kclc-opt -run=InstPatternMatch,adce | FileCheck %s --check-prefix=KILL
; RUN: sed "s/@shuffle/@main/" %s | kclc-opt -run=InstPatternMatch,adce | FileCheck %s --check-prefix=SHUFFLE
; RUN: sed "s/@match/@main/" %s | kclc-opt -run=InstPatternMatch,adce | FileCheck %s --check-prefix=MATCH
; RUN: sed "s/@sample/@main/" %s | kclc-opt -run=InstPatternMatch,adce | FileCheck %s --check-prefix=SAMPLE
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; Limits of 0 and 1 cost nothing; another one within them stays. 2 is none.
; CLAMP-LABEL: @main(
; CLAMP-NEXT: [[A:%.*]] = call float @llvm.kgpu.clamp.f32(float %x)
; CLAMP-NEXT: [[M:%.*]] = call float @llvm.kgpu.min.f32(float %x, float 5.0{{.*}})
; CLAMP-NEXT: [[B:%.*]] = call float @llvm.kgpu.clamp.f32(float [[M]])
; CLAMP-NEXT: %m3 = call float @llvm.kgpu.max
; CLAMP-NEXT: %c = call float @llvm.kgpu.min
; CLAMP-NEXT: fadd float [[A]], [[B]]
; Where NaNs count, only the range from 0 gives what the first limit makes of one.
; NAN:     call float @llvm.kgpu.clamp.f32(float %x)
; NAN-NOT: call float @llvm.kgpu.clamp
define float @clamp(float %x) {
  %m1 = call float @llvm.kgpu.max.f32(float %x, float 0.0)
  %a = call float @llvm.kgpu.min.f32(float %m1, float 1.0)
  %m2 = call float @llvm.kgpu.min.f32(float %x, float 0.5)
  %b = call float @llvm.kgpu.max.f32(float %m2, float 0.0)
  %m3 = call float @llvm.kgpu.max.f32(float %x, float 0.0)
  %c = call float @llvm.kgpu.min.f32(float %m3, float 2.0)
  %ab = fadd float %a, %b
  %abc = fadd float %ab, %c
  ret float %abc
}

; Each comparison discards on its own. So does each factor of a product, unless
; small ones can make it 0, or infinity no number.
; KILL-LABEL: @main(
; KILL:      call void @llvm.kgpu.kill(i1 %p)
; KILL-NEXT: call void @llvm.kgpu.kill(i1 %q)
; KILL:      [[X:%.*]] = fcmp oeq float %x, 0.0
; KILL:      [[Y:%.*]] = fcmp oeq float %y, 0.0
; KILL-NEXT: call void @llvm.kgpu.kill(i1 [[X]])
; KILL-NEXT: call void @llvm.kgpu.kill(i1 [[Y]])
; KILL:      call void @llvm.kgpu.kill(i1 %exact)
define void @discard(float %x, float %y) {
  %p = fcmp olt float %x, 1.0
  %q = fcmp olt float %y, 2.0
  %either = or i1 %p, %q
  call void @llvm.kgpu.kill(i1 %either)
  %loose.product = fmul reassoc nnan float %x, %y
  %loose = fcmp oeq float %loose.product, 0.0
  call void @llvm.kgpu.kill(i1 %loose)
  %product = fmul float %x, %y
  %exact = fcmp oeq float %product, 0.0
  call void @llvm.kgpu.kill(i1 %exact)
  ret void
}

; The lane that is read lies behind the own one by a distance, which has no sign,
; or in front of it.
; SHUFFLE-LABEL: @main(
; SHUFFLE: call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %x, i32 %d, i32 0, i32 %x, i32 1, i32 %lane)
; SHUFFLE: call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %{{.*}}, i32 1, i32 0, i32 %{{.*}}, i32 0, i32 %lane)
; SHUFFLE: call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %{{.*}}, i32 %any, i32 0, i32 %{{.*}}, i32 5, i32 %lane)
define i32 @shuffle(i32 %x, i16 %n, i32 %y, i32 %lane) {
  %d = zext i16 %n to i32
  %from = add i32 %lane, %d
  %r = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %x, i32 %from, i32 0, i32 %x, i32 5, i32 %lane)
  %left = add i32 %lane, -1
  %s = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %r, i32 %left, i32 0, i32 %r, i32 5, i32 %lane)
  %any = add i32 %lane, %y
  %t = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %s, i32 %any, i32 0, i32 %s, i32 5, i32 %lane)
  ret i32 %t
}

; Gradients that are uniform in a quad need no separate ones for its pixels. The
; result of a shuffle is only uniform if its lane index is.
; SAMPLE-LABEL: @main(
; SAMPLE: fsample{{.*}}, i32 3, <8 x float> %shared
; SAMPLE: fsample{{.*}}, i32 4, <8 x float> %separate
define <4 x float> @sample(i32 %x, i32 %lane) {
  %a = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %x, i32 3, i32 0, i32 %x, i32 5, i32 0)
  %b = call i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %x, i32 %lane, i32 0, i32 %x, i32 5, i32 0)
  %f = bitcast i32 %a to float
  %g = bitcast i32 %b to float
  %shared = insertelement <8 x float> zeroinitializer, float %f, i32 4
  %separate = insertelement <8 x float> zeroinitializer, float %g, i32 4
  %s = call <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 4, <8 x float> %shared, i32 0)
  %t = call <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 4, <8 x float> %separate, i32 0)
  %r = fadd <4 x float> %s, %t
  ret <4 x float> %r
}

; The lanes where all three keys are the same need one search.
; MATCH-LABEL: @main(
; MATCH:     [[ALL:%.*]] = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.v3i32(
; MATCH:     extractelement <4 x i32> [[ALL]], i64 0
; MATCH-NOT: call
define i32 @match(i32 %x, i32 %y, i32 %z) {
  %a = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32 %x)
  %b = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32 %y)
  %c = call <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32 %z)
  %a0 = extractelement <4 x i32> %a, i32 0
  %b0 = extractelement <4 x i32> %b, i32 0
  %c0 = extractelement <4 x i32> %c, i32 0
  %ab = and i32 %a0, %b0
  %abc = and i32 %ab, %c0
  ret i32 %abc
}

declare float @llvm.kgpu.max.f32(float, float)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32, i32, i32, <2 x i32>, i32, <8 x float>, i32)
declare float @llvm.kgpu.min.f32(float, float)
declare void @llvm.kgpu.kill(i1)
declare i32 @llvm.kgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
declare <4 x i32> @llvm.kgpu.subgroup.wavematch.int.i32(i32)
