; A loop has its exit where a value in a constant buffer is less than a constant. With a
; NaN, the loop continues, whichever successor of the branch is the fall-through.
; RUN: run-shader --head=%heads/compute.ll --set=27=1 --set=34=0 %s | FileCheck %s

; CHECK:      dst[0] = 3
; CHECK-NEXT: dst[1] = 6

define void @main() {
  %sb = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sa = add i32 %sb, 4
  %sp = inttoptr i32 %sa to i32 addrspace(1)*
  ; Writes a NaN to the constant buffer.
  store i32 2143289344, i32 addrspace(1)* %sp
  %v = call <4 x float> @llvm.kgpu.ldc.v4f32(i32 0, i32 -1, i32 0, i32 0, i32 0, i32 4096)
  %x = extractelement <4 x float> %v, i32 1
  %i = call i32 @item()
  br label %loop
loop:
  %n = phi i32 [ 0, %0 ], [ %m, %more ]
  %a = phi float [ 0.0, %0 ], [ %b, %more ]
  %b = fadd float %a, 3.0
  call void @result(float %b)
  %m = add i32 %n, 1
  %d = icmp ugt i32 %m, %i
  br i1 %d, label %end, label %more
more:
  %c = fcmp olt float %x, 0.5
  br i1 %c, label %out, label %loop
out:
  call void @result(float 1000.0)
  ret void
end:
  ret void
}
declare <4 x float> @llvm.kgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
