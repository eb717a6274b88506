; Reads the address in the second descriptor at src, and stores its low word to dst.
; That is the first word of the descriptor, or the fifth one on older chips. An option
; makes the preamble copy it, if there is one.
; RUN: run-shader %s | FileCheck %s
; RUN: run-shader --options=-no-ldgk-phy-resource-addr=0 %s | FileCheck %s
; RUN: run-shader --options=-no-ldgk-phy-resource-addr=0 -O=0 %s | FileCheck %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck %s --check-prefix=MK5
; RUN: run-shader --chip=0x07020000 --options=-no-ldgk-phy-resource-addr=0 %s | FileCheck %s --check-prefix=MK5
; CHECK: dst[0] = 16
; MK5:   dst[0] = 20

; RUN: run-shader --assembly %s | FileCheck %s --check-prefix=LOAD
; RUN: run-shader --assembly --options=-no-ldgk-phy-resource-addr=0 %s | FileCheck %s --check-prefix=COPY
; LOAD-NOT: ldg.k
; COPY:     ldg.k

target datalayout = "e-p:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu_64"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@src = external constant <2 x i32>
@dst = external constant <2 x i32>

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %src = call i64 @address(<2 x i32>* @src)
  %dst = call i64 @address(<2 x i32>* @dst)
  %a = call i64 @llvm.kgpu.get.physical.resource.addr(i32 16, i64 %src, i32 1)
  %low = trunc i64 %a to i32
  %x = bitcast i32 %low to float
  %to = inttoptr i64 %dst to float addrspace(1)*
  %place = getelementptr float, float addrspace(1)* %to, i32 %i
  store float %x, float addrspace(1)* %place, align 4
  ret void
}

define internal i64 @address(<2 x i32>* %uniform) alwaysinline {
  %low = call i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>* %uniform, i32 0, i32 1)
  %high = call i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>* %uniform, i32 1, i32 1)
  %a = zext i32 %low to i64
  %b = zext i32 %high to i64
  %c = shl i64 %b, 32
  %d = or i64 %a, %c
  ret i64 %d
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0v2i32(<2 x i32>*, i32, i32)
declare i64 @llvm.kgpu.get.physical.resource.addr(i32, i64, i32)

; Uniforms of two components each.
!kgpu.symbols.const = !{!0, !1}
!0 = !{<2 x i32>* @src, i32 1, i32 2, i64 4503599627370496, i32 4}
!1 = !{<2 x i32>* @dst, i32 1, i32 2, i64 4503599627370498, i32 8}
