; Private global variables: a table that each work-item modifies, and counters that two
; functions share, with a pointer to one of them in another variable. A large
; zeroinitializer becomes a loop.
; RUN: %compute %s | FileCheck %s
; RUN: %compute -O0 %s | FileCheck %s

; CHECK:      dst[0] = 10
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 10
; CHECK-NEXT: dst[64] = 10
; CHECK-NEXT: dst[127] = 10

@table = internal global [4 x i32] [i32 5, i32 6, i32 7, i32 8]
@counters = global [2 x i32] [i32 9, i32 1]
@places = internal constant [2 x i32*] [i32* null, i32* getelementptr ([2 x i32], [2 x i32]* @counters, i32 0, i32 1)]
@large = internal global [100000 x i32] zeroinitializer

define internal void @count(i32 %which) noinline {
  %counter = getelementptr [2 x i32], [2 x i32]* @counters, i32 0, i32 %which
  %n = load i32, i32* %counter
  %next = add i32 %n, 1
  store i32 %next, i32* %counter
  ret void
}

define void @main() {
  %i = call i32 @item()
  %n = and i32 %i, 3
  %element = getelementptr [4 x i32], [4 x i32]* @table, i32 0, i32 %n
  store i32 %n, i32* %element
  call void @count(i32 1)
  call void @count(i32 1)
  %second = load i32, i32* getelementptr ([4 x i32], [4 x i32]* @table, i32 0, i32 1)
  %counter.at = load i32*, i32** getelementptr ([2 x i32*], [2 x i32*]* @places, i32 0, i32 1)
  %counter = load i32, i32* %counter.at
  %far = add i32 %i, 50000
  %zero.at = getelementptr [100000 x i32], [100000 x i32]* @large, i32 0, i32 %far
  %zero = load volatile i32, i32* %zero.at
  %both = add i32 %second, %zero
  %sum = add i32 %both, %counter
  %more = add i32 %sum, 1
  %result = sitofp i32 %more to float
  call void @result(float %result)
  ret void
}
