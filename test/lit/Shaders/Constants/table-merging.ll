; A single load from either of two tables, an address without a load, and a function
; with a table as its argument: dst[i] = (i & 4 ? b : a)[i % 4] + c[i % 4].
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O=0 %s | FileCheck %s

; On the stack.
; RUN: %compute --set=48=1 %s | FileCheck %s

; CHECK:      dst[0] = 105
; CHECK-NEXT: dst[1] = 206
; CHECK-NEXT: dst[63] = 480
; CHECK-NEXT: dst[64] = 105
; CHECK-NEXT: dst[127] = 480

@a = internal addrspace(2) constant [4 x i32] [i32 5, i32 6, i32 7, i32 8]
@b = internal addrspace(2) constant [4 x float] [float 50.0, float 60.0, float 70.0, float 80.0]
@c = internal constant [4 x i32] [i32 100, i32 200, i32 300, i32 400]

define internal i32 @read([4 x i32]* %table, i32 %n) noinline {
  %element = getelementptr [4 x i32], [4 x i32]* %table, i32 0, i32 %n
  %x = load i32, i32* %element
  ret i32 %x
}

define void @main() {
  %i = call i32 @item()
  %n = and i32 %i, 3
  %bit = and i32 %i, 4
  %low = icmp eq i32 %bit, 0
  %unread = getelementptr [4 x i32], [4 x i32]* @c, i32 0, i32 %i
  br i1 %low, label %first, label %second
first:
  %in.a = getelementptr [4 x i32], [4 x i32] addrspace(2)* @a, i32 0, i32 %n
  br label %end
second:
  %in.b = getelementptr [4 x float], [4 x float] addrspace(2)* @b, i32 0, i32 %n
  %words = bitcast float addrspace(2)* %in.b to i32 addrspace(2)*
  br label %end
end:
  %in = phi i32 addrspace(2)* [%in.a, %first], [%words, %second]
  %word = load i32, i32 addrspace(2)* %in
  %float = bitcast i32 %word to float
  %int = uitofp i32 %word to float
  %x = select i1 %low, float %int, float %float
  %c = call i32 @read([4 x i32]* @c, i32 %n)
  %y = uitofp i32 %c to float
  %sum = fadd float %x, %y
  call void @result(float %sum)
  ret void
}
