; Each of 32 lanes loads four adjacent elements of slot 0, which contains its indexes.
; It stores the sums of two pairs, the first and the last element to slot 1: two
; accesses.
; RUN: run-shader %s --trace | FileCheck %s
; RUN: run-shader --chip=0x06010000 %s | FileCheck --check-prefix=RESULT %s
; RUN: run-shader --chip=0x07020000 %s | FileCheck --check-prefix=RESULT %s

; CHECK: ldg.u32 {{.*}}, 4 |
; CHECK-NOT: ldg
; CHECK: stg.u32 {{.*}}, 4 |

; RESULT:      dst[0] = 1
; RESULT-NEXT: dst[1] = 5
; RESULT-NEXT: dst[63] = 63

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"

@__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %local = call i32 @llvm.opencl.get.local.id(i32 0)
  %few = and i32 %local, 31
  %i = shl i32 %few, 2
  %i1 = or i32 %i, 1
  %i2 = add i32 %i, 2
  %i3 = add i32 %i, 3
  %a = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %b = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i1)
  %c = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i2)
  %d = call <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i3)
  %a.f = bitcast <1 x i32> %a to <1 x float>
  %b.f = bitcast <1 x i32> %b to <1 x float>
  %c.f = bitcast <1 x i32> %c to <1 x float>
  %d.f = bitcast <1 x i32> %d to <1 x float>
  %ab = fadd <1 x float> %a.f, %b.f
  %cd = fadd <1 x float> %c.f, %d.f
  %ab.i = bitcast <1 x float> %ab to <1 x i32>
  %cd.i = bitcast <1 x float> %cd to <1 x i32>
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %ab.i)
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i1, <1 x i32> %cd.i)
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i2, <1 x i32> %a)
  call void @llvm.kgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i3, <1 x i32> %d)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare <1 x i32> @llvm.kgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
declare void @llvm.kgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
