; An entry function that the driver may start ends the wave. A function that calls it
; gets a copy that returns.
; RUN: run-shader --head=%heads/compute.ll --every-generation %s | FileCheck %s
; CHECK: dst[127] = 16129

define void @read() noinline {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %from = inttoptr i32 %s to float addrspace(1)*
  %x = load volatile float, float addrspace(1)* %from
  ret void
}

define void @main() {
  call void @read()
  %i = call i32 @item()
  %x = call float @source(i32 %i)
  %y = fmul float %x, %x
  call void @result(float %y)
  ret void
}

!kgpu.substate.list = !{!100, !101}
!100 = !{void ()* @main}
!101 = !{void ()* @read}
