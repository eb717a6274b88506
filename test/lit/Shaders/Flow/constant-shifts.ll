; Without optimisation, a loop with one iteration leaves a shift of constants. Its
; amount has more bits than the hardware reads: 53064 >> (53064 & 31).
; RUN: run-shader --head=%heads/compute.ll -O0 %s | FileCheck %s
; RUN: %compute %s | FileCheck %s

; CHECK: dst[0] = 207
; CHECK: dst[127] = 207

define void @main() {
entry:
  %i = call i32 @item()
  br label %loop
loop:
  %x = phi i32 [ 53064, %entry ], [ %shifted, %loop ]
  %amount = and i32 %x, 31
  %shifted = lshr i32 %x, %amount
  %f = uitofp i32 %shifted to float
  call void @result(float %f)
  br i1 false, label %loop, label %end
end:
  ret void
}
