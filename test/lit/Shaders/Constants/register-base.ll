; Some chips can't index an operand of a product with an addend in a shader that asks
; where its registers begin: dst[i] = i * i + table[i % 4].
; RUN: run-shader --head=%heads/compute.ll --chip=0x43010500 --trace %s | FileCheck %s --check-prefixes=CHECK,APART
; RUN: run-shader --head=%heads/compute.ll --chip=0x43020500 --trace %s | FileCheck %s --check-prefixes=CHECK,INSIDE

; APART:      mov.f32f32 {{.*}}<a0
; INSIDE:     mad.f32 {{.*}}<a0
; CHECK:      dst[0] = 1
; CHECK-NEXT: dst[1] = 3
; CHECK-NEXT: dst[63] = 3973

@table = internal addrspace(2) constant [4 x float] [float 1.0, float 2.0, float 3.0, float 4.0]

define void @main() {
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %n = and i32 %i, 3
  %element = getelementptr [4 x float], [4 x float] addrspace(2)* @table, i32 0, i32 %n
  %y = load float, float addrspace(2)* %element, align 4
  %z = call float @llvm.kgpu.mad.f32(float %x, float %x, float %y)
  call void @result(float %z)
  %never = icmp eq i32 %i, 500
  br i1 %never, label %ask, label %end

ask:
  %base = call i32 @llvm.kgpu.get.gpr.base(i32 %i)
  %b = uitofp i32 %base to float
  call void @result(float %b)
  br label %end

end:
  ret void
}

declare float @llvm.kgpu.mad.f32(float, float, float)
declare i32 @llvm.kgpu.get.gpr.base(i32)
