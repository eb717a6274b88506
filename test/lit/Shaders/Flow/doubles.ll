; Double precision, which no GPU supports.
; With n = i + 1, r is the sum of n / 3 * k - 0.1 for k = 1 to 4, halved if it is less
; than 30, plus the integer part of n * 1e10 / 7. Each work-item stores 16 bits of r, which
; it has passed through local memory, as one stage does to the next.
; RUN: %compute %s | FileCheck %s
; RUN: run-shader -O0 --head=%heads/compute.ll %s | FileCheck %s

; CHECK:      dst[0] = 56798
; CHECK-NEXT: dst[1] = 18820
; CHECK-NEXT: dst[63] = 16949
; CHECK-NEXT: dst[64] = 17476
; CHECK-NEXT: dst[127] = 16965

; RUN: sed "s/%%product = .*/%%product = call double @llvm.sqrt.f64(double %%third)/" %s >%t.ll
; RUN: echo "declare double @llvm.sqrt.f64(double)" >>%t.ll
; RUN: not run-shader --head=%heads/compute.ll %t.ll 2>&1 | FileCheck %s --check-prefix=ROOT
; ROOT: error: Function 'part' uses 'llvm.sqrt.f64' in double precision, which is not supported

@passed = internal addrspace(3) global [128 x double] undef
@factors = internal constant [5 x double] [double 0.0, double 1.0, double 2.0, double 3.0, double 4.0]

define internal double @part(double %third, i32 %k) noinline {
  %place = getelementptr [5 x double], [5 x double]* @factors, i32 0, i32 %k
  %factor = load double, double* %place
  %product = fmul double %third, %factor
  %rest = fsub double %product, 1.000000e-01
  ret double %rest
}

define void @main() {
entry:
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %wide = fpext float %x to double
  %n = fadd double %wide, 1.000000e+00
  %third = fdiv double %n, 3.000000e+00
  br label %loop

loop:
  %k = phi i32 [ 1, %entry ], [ %next, %loop ]
  %sum = phi double [ 0.000000e+00, %entry ], [ %more, %loop ]
  %part = call double @part(double %third, i32 %k)
  %more = fadd double %sum, %part
  %next = add i32 %k, 1
  %last = icmp eq i32 %next, 5
  br i1 %last, label %done, label %loop

done:
  %isSmall = fcmp olt double %more, 3.000000e+01
  %half = fmul double %more, 5.000000e-01
  %chosen = select i1 %isSmall, double %half, double %more
  %large = fmul double %n, 1.000000e+10
  %seventh = fdiv double %large, 7.000000e+00
  %whole = fptosi double %seventh to i64
  %back = sitofp i64 %whole to double
  %computed = fadd double %chosen, %back
  %to = getelementptr [128 x double], [128 x double] addrspace(3)* @passed, i32 0, i32 %i
  call void @llvm.kgpu.fstlw.p3f64.f64(double addrspace(3)* %to, double %computed)
  %offset = ptrtoint double addrspace(3)* %to to i32
  %from = inttoptr i32 %offset to i32*
  %r = call double @llvm.kgpu.fldlw.f64(i32* %from, i32 0)

  %bits = bitcast double %r to i64
  %which = and i32 %i, 3
  %shift = shl i32 %which, 4
  %amount = zext i32 %shift to i64
  %moved = lshr i64 %bits, %amount
  %low = trunc i64 %moved to i32
  %word = and i32 %low, 65535
  %y = uitofp i32 %word to float
  call void @result(float %y)
  ret void
}

declare void @llvm.kgpu.fstlw.p3f64.f64(double addrspace(3)*, double)
declare double @llvm.kgpu.fldlw.f64(i32*, i32)
