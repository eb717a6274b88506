; A compute shader with a called function, a switch, 64-bit integers, half precision and
; an atomic operation on local memory. Its main function isn't the first one.
; dst[i] = i * (scale + i % 4) + 1
; RUN: %compute %s | FileCheck %s

; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 5
; CHECK-NEXT: dst[63] = 379
; CHECK-NEXT: dst[64] = 193
; CHECK-NEXT: dst[127] = 763

@counter = internal addrspace(3) global i32 undef

define internal float @factor(i32 %n, float %scale) noinline {
entry:
  switch i32 %n, label %end [
    i32 1, label %one
    i32 2, label %two
    i32 3, label %three
  ]
one:
  br label %end
two:
  br label %end
three:
  br label %end
end:
  %more = phi float [ 0.0, %entry ], [ 1.0, %one ], [ 2.0, %two ], [ 3.0, %three ]
  %sum = fadd float %scale, %more
  ret float %sum
}

define void @main() {
  %i = call i32 @item()

  ; Counts the work-items of the group: 64.
  store i32 0, i32 addrspace(3)* @counter
  call void @llvm.kstr.barrier(i32 1)
  %before = atomicrmw add i32 addrspace(3)* @counter, i32 1 seq_cst
  call void @llvm.kstr.barrier(i32 1)
  %count = load i32, i32 addrspace(3)* @counter
  %one = lshr i32 %count, 6

  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %narrow = fptrunc float %k to half
  %k2 = fpext half %narrow to float
  %n = and i32 %i, 3
  %f = call float @factor(i32 %n, float %k2)
  %wide = zext i32 %i to i64
  %high = mul i64 %wide, 4294967296
  %back = lshr i64 %high, 32
  %i2 = trunc i64 %back to i32
  %x = uitofp i32 %i2 to float
  %y = fmul float %x, %f
  %add = uitofp i32 %one to float
  %z = fadd float %y, %add

  call void @result(float %z)
  ret void
}

declare void @llvm.kstr.barrier(i32)
