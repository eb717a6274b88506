; Steps of the tree-traversal unit in a loop, as in a ray query. Some lanes execute two of
; them. The unit's function isn't known: the model adds N and number N % 3 to element N of
; the stack, and returns the sum of (N + 1) times the old element N.
; RUN: run-shader --head=%heads/compute.ll %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --64 -O0 %s | FileCheck %s
; RUN: run-shader --head=%heads/compute.ll --registers=8 %s | FileCheck %s

; The sum of all returned numbers, for stacks that begin with i in each element.
; CHECK:      dst[0] = 11114
; CHECK-NEXT: dst[1] = 11782
; CHECK-NEXT: dst[63] = 56918

define void @main() {
entry:
  %i = call i32 @item()
  %begin = call i32 @llvm.kgpu.ttu.begin()
  %i0 = insertelement <16 x i32> undef, i32 %i, i32 0
  %start = shufflevector <16 x i32> %i0, <16 x i32> undef, <16 x i32> zeroinitializer
  br label %loop

loop:
  %n = phi i32 [ 0, %entry ], [ %next, %latch ]
  %stack = phi <16 x i32> [ %start, %entry ], [ %last, %latch ]
  %sum = phi i32 [ 0, %entry ], [ %sum.last, %latch ]
  %first = call <16 x i32> @step(<16 x i32> %stack, i32 %n, i32 %i, i32 5)
  %found.1 = extractelement <16 x i32> %first, i32 12
  %sum.1 = add i32 %sum, %found.1
  %next = add i32 %n, 1
  %which = add i32 %i, %n
  %odd = and i32 %which, 1
  %has.second = icmp ne i32 %odd, 0
  br i1 %has.second, label %again, label %latch

again:
  %second = call <16 x i32> @step(<16 x i32> %first, i32 1, i32 2, i32 3)
  %found.2 = extractelement <16 x i32> %second, i32 12
  %sum.2 = add i32 %sum.1, %found.2
  br label %latch

latch:
  %last = phi <16 x i32> [ %first, %loop ], [ %second, %again ]
  %sum.last = phi i32 [ %sum.1, %loop ], [ %sum.2, %again ]
  %more = icmp ult i32 %next, 4
  br i1 %more, label %loop, label %end

end:
  call void @llvm.kgpu.ttu.end(i32 %begin)
  %result = uitofp i32 %sum.last to float
  call void @result(float %result)
  ret void
}

define internal <16 x i32> @step(<16 x i32> %stack, i32 %x, i32 %y, i32 %z) alwaysinline {
  %a = shufflevector <16 x i32> %stack, <16 x i32> undef, <3 x i32> <i32 0, i32 1, i32 2>
  %b = shufflevector <16 x i32> %stack, <16 x i32> undef, <4 x i32> <i32 3, i32 4, i32 5, i32 6>
  %c = shufflevector <16 x i32> %stack, <16 x i32> undef, <4 x i32> <i32 7, i32 8, i32 9, i32 10>
  %d = extractelement <16 x i32> %stack, i32 11
  %after = call <16 x i32> @llvm.kgpu.ttu(<3 x i32> %a, <4 x i32> %b, <4 x i32> %c, i32 %d, i32 %x, i32 %y, i32 %z)
  ret <16 x i32> %after
}

declare i32 @llvm.kgpu.ttu.begin()
declare void @llvm.kgpu.ttu.end(i32)
declare <16 x i32> @llvm.kgpu.ttu(<3 x i32>, <4 x i32>, <4 x i32>, i32, i32, i32, i32)
