
define void @main() {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %k = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
  %src = inttoptr i32 %s to float addrspace(1)*
  %dst = inttoptr i32 %d to float addrspace(1)*
  call void @program(float addrspace(1)* %src, float addrspace(1)* %dst, float %k)
  ret void
}
