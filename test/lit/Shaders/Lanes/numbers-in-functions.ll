; Pixels in the right half of the picture call a function that reads the lane index.
; Older chips don't have it: the lanes count each other, which they can't do if some are
; inactive. Pixels are red if the index matches their column.
; RUN: %pixel %s | FileCheck %s
; RUN: %pixel -O=0 %s | FileCheck %s

; CHECK:      position[2]
; CHECK-NEXT: 0000RRR.
; CHECK-NEXT: 0000RR..

define internal i32 @column() noinline {
  %lane = call i32 @llvm.kgpu.get.fiber.id()
  %quad = lshr i32 %lane, 1
  %even = and i32 %quad, 6
  %odd = and i32 %lane, 1
  %x = or i32 %even, %odd
  ret i32 %x
}

define void @main() {
  %uv = call <2 x float> @coordinates()
  %u = extractelement <2 x float> %uv, i32 0
  %wide = fmul float %u, 3.625
  %x = fptoui float %wide to i32
  %isRight = icmp ugt i32 %x, 3
  br i1 %isRight, label %right, label %end

right:
  %found = call i32 @column()
  %isSame = icmp eq i32 %found, %x
  %one = uitofp i1 %isSame to float
  br label %end

end:
  %red = phi float [ 0.0, %0 ], [ %one, %right ]
  %color = insertelement <4 x float> zeroinitializer, float %red, i32 0
  call void @result(<4 x float> %color)
  ret void
}

declare i32 @llvm.kgpu.get.fiber.id()
