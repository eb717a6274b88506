; A reduction on one side of a branch only counts the lanes there: its users must not be
; hoisted above the branch.
; RUN: %compute --set=28=1 %s | FileCheck %s

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 1
; CHECK-NEXT: dst[63] = 54
; CHECK-NEXT: dst[64] = 66
; CHECK-NEXT: dst[127] = 125
define void @main() {
entry:
  %i = call i32 @item()
  %isLate = icmp ugt i32 %i, 40
  br i1 %isLate, label %late, label %end
late:
  %count = call i32 @llvm.kgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 1)
  %low = and i32 %count, 7
  %more = add i32 %low, 2
  %sum = xor i32 %more, %i
  br label %end
end:
  %x = phi i32 [ 1, %entry ], [ %sum, %late ]
  %y = uitofp i32 %x to float
  call void @result(float %y)
  ret void
}
declare i32 @llvm.kgpu.subgroup.reduce.int.i32(i32, i32, i32)
