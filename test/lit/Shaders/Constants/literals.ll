; Literals that don't fit into an instruction are in constant registers, without a move.
; dst[i] = a tone curve of i / 127, plus products of i and constants.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --trace %s | FileCheck %s --check-prefix=CODE --implicit-check-not="mov.f32f32"
; CODE: mad.f32 {{.*}}, c

; CHECK:      dst[0] = 1.85267e+06
; CHECK-NEXT: dst[1] = 1.44616e+06
; CHECK-NEXT: dst[63] = 2.70841e+06
; CHECK-NEXT: dst[64] = 2.31245e+06
; CHECK-NEXT: dst[127] = 3.72396e+06

define void @main() {
entry:
  %i = call i32 @item()
  %x0 = uitofp i32 %i to float
  %x = fmul float %x0, 0x3F802DE000000000
  br label %loop
loop:
  %n = phi i32 [0, %entry], [%n1, %loop]
  %v = phi float [%x, %entry], [%q, %loop]
  %a0 = call float @llvm.kgpu.mad.f32(float 0x4004147AE0000000, float %v, float 0x3F9EB851E0000000)
  %a1 = call float @llvm.kgpu.mad.f32(float %a0, float %v, float 0x400370A3E0000000)
  %a2 = call float @llvm.kgpu.mad.f32(float %a1, float %v, float 0x3FE2E147A0000000)
  %a3 = call float @llvm.kgpu.mad.f32(float 0x3FC1EB8520000000, float %v, float 0x3FF5EB8520000000)
  %a4 = call float @llvm.kgpu.mad.f32(float %a3, float %v, float 0x3FD1581060000000)
  %r = call float @llvm.kgpu.rcp.f32(float %a4)
  %q0 = fmul float %a2, %r
  %q = fadd float %q0, 0x3FBF7CEDA0000000
  %n1 = add i32 %n, 1
  %c = icmp eq i32 %n1, 6
  br i1 %c, label %done, label %loop
done:
  %p0 = call i32 @llvm.kgpu.umad24.i32(i32 %i, i32 10007, i32 20011)
  %p1 = call i32 @llvm.kgpu.imad.i32(i32 100003, i32 %i, i32 %p0)
  %p2 = call i32 @llvm.kgpu.smul24.i32(i32 -5003, i32 %i)
  %p3 = call i32 @llvm.kgpu.smad24.i32(i32 %p2, i32 7001, i32 %p1)
  %p4 = call i32 @llvm.kgpu.umul24.i32(i32 %p3, i32 3001)
  %p5 = call i32 @llvm.kgpu.umad.i32(i32 %p4, i32 1000003, i32 9001)
  %p = lshr i32 %p5, 8
  %pf = uitofp i32 %p to float
  %res = fadd float %q, %pf
  call void @result(float %res)
  ret void
}
declare float @llvm.kgpu.mad.f32(float, float, float)
declare float @llvm.kgpu.rcp.f32(float)
declare i32 @llvm.kgpu.umad24.i32(i32, i32, i32)
declare i32 @llvm.kgpu.imad.i32(i32, i32, i32)
declare i32 @llvm.kgpu.umad.i32(i32, i32, i32)
declare i32 @llvm.kgpu.smad24.i32(i32, i32, i32)
declare i32 @llvm.kgpu.smul24.i32(i32, i32)
declare i32 @llvm.kgpu.umul24.i32(i32, i32)

; If the driver initialises 9 registers, there is space for 4 literals.
; RUN: cat %s > %t.ll
; RUN: echo "!kgpu.hlsq.preload.constant.limit = !{!0}" >> %t.ll
; RUN: echo "!0 = !{i32 9}" >> %t.ll
; RUN: run-shader --head=%heads/compute.ll --trace %t.ll | FileCheck %s --check-prefix=LIMIT
; LIMIT-NOT: c9.x
; LIMIT:     mov.f32f32
; LIMIT-NOT: c9.x

; So there is if it has 9 registers, of which the last one remains free. A driver may
; also reserve most of the constant file: its own constants can be anywhere in there.
; RUN: sed 's/hlsq.preload.constant.limit/constant_store.limits/' %t.ll > %t.9.ll
; RUN: run-shader --head=%heads/compute.ll --trace %t.9.ll | FileCheck %s --check-prefix=LIMIT --implicit-check-not=c8.
; RUN: cat %s > %t.kept.ll
; RUN: echo "!kgpu.constant_store.reserved = !{!0}" >> %t.kept.ll
; RUN: echo "!0 = !{i32 100}" >> %t.kept.ll
; RUN: run-shader --head=%heads/compute.ll --trace %t.kept.ll | FileCheck %s --check-prefix=KEPT --implicit-check-not="c{{[1-9]\.|1.\.}}"
; KEPT: c28.x
