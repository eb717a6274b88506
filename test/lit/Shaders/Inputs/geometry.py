#!/usr/bin/env python3
"""geometry.py VERTICES: prints a geometry shader with 60 values live at a time, and with inputs for so many
vertices. It waits for the previous stage."""
import sys

COUNT = 60
print("""target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32"
target triple = "kgpu"
@__kstr_gShaderLang = constant <4 x i32> <i32 2, i32 15, i32 0, i32 0>
@in = external constant i32
@out = external global i32
define void @main() {
  call void @llvm.kstr.barrier(i32 1)
  %v0 = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @in, i32 0, i32 1)""")
for n in range(1, COUNT):
    print(f"  %m{n} = mul i32 %v{n - 1}, %v{n - 1}\n  %v{n} = xor i32 %m{n}, {77 * n}")
print(f"  %s{COUNT} = add i32 %v{COUNT - 1}, 1")
for n in reversed(range(COUNT)):
    print(f"  %t{n} = mul i32 %s{n + 1}, %v{n}\n  %s{n} = xor i32 %t{n}, {13 * n}")
print(f"""  call void @llvm.kgpu.global.iset.reg.p0i32.i32(i32* @out, i32 %s0, i32 0, i32 1)
  ret void
}}
declare void @llvm.kstr.barrier(i32)
declare i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.kgpu.global.iset.reg.p0i32.i32(i32*, i32, i32, i32)
!kgpu.symbols.input = !{{!0}}
!kgpu.symbols.output = !{{!1}}
!0 = !{{i32* @in, i32 4, i32 1, i64 0, i32 4356}}
!1 = !{{i32* @out, i32 5, i32 1, i64 0, i32 4356}}
!kgpu.previous.vertex.size = !{{!2}}
!2 = !{{i32 {sys.argv[1]}}}""")
