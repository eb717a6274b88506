; Vector reductions, which an optimiser may create. The vector is (i, 2, 30), as floats
; or as integers. The result has a bit for each correct value.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader -O0 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 16383
; CHECK-NEXT: dst[1] = 16383
; CHECK-NEXT: dst[63] = 16383
; CHECK-NEXT: dst[64] = 16383
; CHECK-NEXT: dst[127] = 16383

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %v = insertelement <3 x float> <float 0.0, float 2.0, float 30.0>, float %x, i32 0
  %w = insertelement <3 x i32> <i32 0, i32 2, i32 30>, i32 %i, i32 0
  %h = trunc <3 x i32> %w to <3 x i16>
  %b = trunc <3 x i32> %w to <3 x i8>
  %large = icmp ugt <3 x i32> %w, <i32 20, i32 1, i32 1>
  %or2 = or i32 %i, 30
  %and2.0 = and i32 %i, 2
  %xor2 = xor i32 %i, 28
  %most = call i32 @llvm.umax.i32(i32 %i, i32 30)
  %least = call i32 @llvm.umin.i32(i32 %i, i32 2)
  %sum = add i32 %i, 32
  %product = mul i32 %i, 60
  %sum1 = add i32 %i, 33
  %above = icmp ugt i32 %i, 20
  %above.i = zext i1 %above to i32
  %a0 = call float @llvm.vector.reduce.fadd.v3f32(float 1.0, <3 x float> %v)
  %n0 = fptoui float %a0 to i32
  %is0 = icmp eq i32 %n0, %sum1
  %b0 = select i1 %is0, i32 1, i32 0
  %r0 = or i32 0, %b0
  %a1 = call reassoc float @llvm.vector.reduce.fmul.v3f32(float 1.0, <3 x float> %v)
  %n1 = fptoui float %a1 to i32
  %is1 = icmp eq i32 %n1, %product
  %b1 = select i1 %is1, i32 2, i32 0
  %r1 = or i32 %r0, %b1
  %a2 = call float @llvm.vector.reduce.fmin.v3f32(<3 x float> %v)
  %n2 = fptoui float %a2 to i32
  %is2 = icmp eq i32 %n2, %least
  %b2 = select i1 %is2, i32 4, i32 0
  %r2 = or i32 %r1, %b2
  %a3 = call float @llvm.vector.reduce.fmax.v3f32(<3 x float> %v)
  %n3 = fptoui float %a3 to i32
  %is3 = icmp eq i32 %n3, %most
  %b3 = select i1 %is3, i32 8, i32 0
  %r3 = or i32 %r2, %b3
  %a4 = call i32 @llvm.vector.reduce.add.v3i32(<3 x i32> %w)
  %is4 = icmp eq i32 %a4, %sum
  %b4 = select i1 %is4, i32 16, i32 0
  %r4 = or i32 %r3, %b4
  %a5 = call i32 @llvm.vector.reduce.mul.v3i32(<3 x i32> %w)
  %is5 = icmp eq i32 %a5, %product
  %b5 = select i1 %is5, i32 32, i32 0
  %r5 = or i32 %r4, %b5
  %a6 = call i16 @llvm.vector.reduce.smax.v3i16(<3 x i16> %h)
  %n6 = zext i16 %a6 to i32
  %is6 = icmp eq i32 %n6, %most
  %b6 = select i1 %is6, i32 64, i32 0
  %r6 = or i32 %r5, %b6
  %a7 = call i8 @llvm.vector.reduce.smin.v3i8(<3 x i8> %b)
  %n7 = zext i8 %a7 to i32
  %is7 = icmp eq i32 %n7, %least
  %b7 = select i1 %is7, i32 128, i32 0
  %r7 = or i32 %r6, %b7
  %a8 = call i8 @llvm.vector.reduce.umax.v3i8(<3 x i8> %b)
  %n8 = zext i8 %a8 to i32
  %is8 = icmp eq i32 %n8, %most
  %b8 = select i1 %is8, i32 256, i32 0
  %r8 = or i32 %r7, %b8
  %a9 = call i32 @llvm.vector.reduce.umin.v3i32(<3 x i32> %w)
  %is9 = icmp eq i32 %a9, %least
  %b9 = select i1 %is9, i32 512, i32 0
  %r9 = or i32 %r8, %b9
  %a10 = call i16 @llvm.vector.reduce.xor.v3i16(<3 x i16> %h)
  %n10 = zext i16 %a10 to i32
  %is10 = icmp eq i32 %n10, %xor2
  %b10 = select i1 %is10, i32 1024, i32 0
  %r10 = or i32 %r9, %b10
  %a11 = call i8 @llvm.vector.reduce.or.v3i8(<3 x i8> %b)
  %n11 = zext i8 %a11 to i32
  %is11 = icmp eq i32 %n11, %or2
  %b11 = select i1 %is11, i32 2048, i32 0
  %r11 = or i32 %r10, %b11
  %a12 = call i32 @llvm.vector.reduce.and.v3i32(<3 x i32> %w)
  %is12 = icmp eq i32 %a12, %and2.0
  %b12 = select i1 %is12, i32 4096, i32 0
  %r12 = or i32 %r11, %b12
  %a13 = call i1 @llvm.vector.reduce.and.v3i1(<3 x i1> %large)
  %n13 = zext i1 %a13 to i32
  %is13 = icmp eq i32 %n13, %above.i
  %b13 = select i1 %is13, i32 8192, i32 0
  %r13 = or i32 %r12, %b13
  %f = uitofp i32 %r13 to float
  call void @result(float %f)
  ret void
}

declare i32 @llvm.umax.i32(i32, i32)
declare i32 @llvm.umin.i32(i32, i32)
declare float @llvm.vector.reduce.fadd.v3f32(float, <3 x float>)
declare float @llvm.vector.reduce.fmul.v3f32(float, <3 x float>)
declare float @llvm.vector.reduce.fmin.v3f32(<3 x float>)
declare float @llvm.vector.reduce.fmax.v3f32(<3 x float>)
declare i32 @llvm.vector.reduce.add.v3i32(<3 x i32>)
declare i32 @llvm.vector.reduce.mul.v3i32(<3 x i32>)
declare i16 @llvm.vector.reduce.smax.v3i16(<3 x i16>)
declare i8 @llvm.vector.reduce.smin.v3i8(<3 x i8>)
declare i8 @llvm.vector.reduce.umax.v3i8(<3 x i8>)
declare i32 @llvm.vector.reduce.umin.v3i32(<3 x i32>)
declare i16 @llvm.vector.reduce.xor.v3i16(<3 x i16>)
declare i8 @llvm.vector.reduce.or.v3i8(<3 x i8>)
declare i32 @llvm.vector.reduce.and.v3i32(<3 x i32>)
declare i1 @llvm.vector.reduce.and.v3i1(<3 x i1>)
