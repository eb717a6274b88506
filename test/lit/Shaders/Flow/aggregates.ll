; Functions with aggregates as arguments and return values. Their members include 64-bit
; integers, halves, vectors and pointers. In between, the aggregates pass through
; memory, a select and a loop. dst[i] = i % 4 + 40 + 3 + 2.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 45
; CHECK-NEXT: dst[1] = 46
; CHECK-NEXT: dst[63] = 48
; CHECK-NEXT: dst[64] = 45
; CHECK-NEXT: dst[127] = 48

%inner = type { i64, <4 x i32> }
%outer = type { half, %inner, i32* }

define internal [3 x i32] @array(i32 %n) noinline {
  %a = insertvalue [3 x i32] undef, i32 %n, 0
  %b = insertvalue [3 x i32] %a, i32 40, 2
  ret [3 x i32] %b
}

define internal %outer @structure(i32* %p) noinline {
  %a = insertvalue %outer undef, half 3.0, 0
  %b = insertvalue %outer %a, i64 -4294967296, 1, 0
  %c = insertvalue %outer %b, <4 x i32> <i32 1, i32 2, i32 3, i32 4>, 1, 1
  %d = insertvalue %outer %c, i32* %p, 2
  ret %outer %d
}

; There are not enough argument registers for all members: some are passed in memory.
define internal i32 @member(%outer %a, {} %nothing, [3 x i32] %b, %outer %c, %outer %d) noinline {
  %first = extractvalue %outer %a, 1, 0
  %same = freeze [3 x i32] %b
  %second = extractvalue [3 x i32] %same, 2
  %third = extractvalue %outer %d, 1, 1
  %high = lshr i64 %first, 32
  %x = trunc i64 %high to i32
  %y = extractelement <4 x i32> %third, i32 2
  %z = add i32 %x, %y
  %sum = add i32 %z, %second
  ret i32 %sum
}

define internal {} @nothing(i32* %p) noinline {
  store volatile i32 0, i32* %p
  ret {} undef
}

; Returns %a after an odd number of iterations, else %b.
define internal %outer @exchange(%outer* %a, %outer* %b, i32 %turns) noinline {
entry:
  %x = load %outer, %outer* %a
  %y = load %outer, %outer* %b
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %this = phi %outer [ %x, %entry ], [ %that, %loop ]
  %that = phi %outer [ %y, %entry ], [ %this, %loop ]
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %turns
  br i1 %more, label %loop, label %end
end:
  ret %outer %this
}

define void @main() {
  %variable = alloca i32
  %kept = alloca %outer
  %empty = alloca %outer
  %i = call i32 @item()
  %n = and i32 %i, 3
  %array = call [3 x i32] @array(i32 %n)
  %x = extractvalue [3 x i32] %array, 0
  %made = call %outer @structure(i32* %variable)
  %nothing = call {} @nothing(i32* %variable)
  store %outer %made, %outer* %kept
  store %outer zeroinitializer, %outer* %empty
  %turns = add i32 %n, 1
  %exchanged = call %outer @exchange(%outer* %kept, %outer* %empty, i32 %turns)
  %odd = and i32 %turns, 1
  %is.odd = icmp ne i32 %odd, 0
  %structure = select i1 %is.odd, %outer %exchanged, %outer %made
  ; -1, 40 and 3
  %sum = call i32 @member(%outer %structure, {} %nothing, [3 x i32] %array, %outer undef, %outer %structure)
  %forty = sub i32 %sum, 2
  %three = extractvalue %outer %structure, 0
  %wide = extractvalue %outer %structure, 1, 0
  %vector = extractvalue %outer %structure, 1, 1
  %same = extractvalue %outer %structure, 2
  %high = ashr i64 %wide, 32
  %minus = trunc i64 %high to i32
  %last = extractelement <4 x i32> %vector, i32 2
  %two = add i32 %last, %minus
  store i32 %two, i32* %same
  %again = load volatile i32, i32* %variable
  %a = add i32 %x, %forty
  %b = add i32 %a, %again
  %c = uitofp i32 %b to float
  %d = fpext half %three to float
  %e = fadd float %c, %d
  call void @result(float %e)
  ret void
}
