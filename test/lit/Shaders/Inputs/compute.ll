; The common part of the compute shaders for run-shader: 128 work-items in groups of 64,
; the uniforms src, dst and scale, and helper functions.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

; Shader type 7, language 15.
@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@src = external constant i32
@dst = external constant i32
@scale = external constant float

; Returns the index of the work-item in the dispatch.
define internal i32 @item() alwaysinline {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %group = call i32 @llvm.opencl.get.group.id(i32 0)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %first = shl i32 %group, 6
  %i = add i32 %first, %local
  ret i32 %i
}

; Returns src[i], which is i.
define internal float @source(i32 %i) alwaysinline {
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %from = getelementptr float, float addrspace(1)* %sp, i32 %i
  %x = load float, float addrspace(1)* %from, align 4
  ret float %x
}

; dst[item()] = x
define internal void @result(float %x) alwaysinline {
  %i = call i32 @item()
  %d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)
  %dp = inttoptr i32 %d to float addrspace(1)*
  %to = getelementptr float, float addrspace(1)* %dp, i32 %i
  store float %x, float addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.group.id(i32)
declare i32 @llvm.opencl.get.local.id(i32)
; Operands: the global, first component, number of components.
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)

; Category 1: uniforms, in constant components 0 to 2.
!kgpu.symbols.const = !{!1000, !1001, !1002}
!1000 = !{i32* @src, i32 1, i32 1, i64 4503599627370496, i32 4}
!1001 = !{i32* @dst, i32 1, i32 1, i64 4503599627370497, i32 4}
!1002 = !{float* @scale, i32 1, i32 1, i64 4503599627370498, i32 8}
