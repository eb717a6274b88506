#!/usr/bin/env python3
"""Prints a compute shader that calls a function in which 22 loaded values are live to the end, and eight have short live
ranges."""
LONG, SHORT = 22, 8
POINTER = "float addrspace(1)*"


def load(number):
    print(f"  %p{number} = getelementptr float, {POINTER} %sp, i32 {number}\n"
          f"  %v{number} = load volatile float, {POINTER} %p{number}")


print(f"""define internal float @sum() noinline {{
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to {POINTER}""")
for k in range(LONG):
    load(k)
print("  call void @llvm.kstr.barrier(i32 1)")
for k in range(LONG, LONG + SHORT):
    load(k)
print("  call void @llvm.kstr.barrier(i32 1)")
last = f"%v{LONG}"
for k in [*range(LONG + 1, LONG + SHORT), *range(LONG)]:
    print(f"  %t{k} = fadd float {last}, %v{k}")
    last = f"%t{k}"
print(f"""  ret float {last}
}}
define void @main() {{
  %x = call float @sum()
  call void @result(float %x)
  ret void
}}
declare void @llvm.kstr.barrier(i32)""")
