#!/usr/bin/env python3
"""short-lived.py COUNT: prints a compute shader with so many loaded values that are live to its end, and three short
live ranges in between."""
import sys

COUNT = int(sys.argv[1])
POINTER = "float addrspace(1)*"


def load(name, number):
    print(f"  %p.{name} = getelementptr float, {POINTER} %sp, i32 {number}\n"
          f"  %{name} = load volatile float, {POINTER} %p.{name}")


print(f"""define void @main() {{
  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to {POINTER}
  %t0 = uitofp i32 0 to float""")
for k in range(COUNT):
    load(f"v{k}", k + 1)
print("  call void @llvm.kstr.barrier(i32 1)")
for k in range(3):
    load(f"a{k}", k + 1)
print(f"  %b = fmul float %a0, %a1\n  %c = fmul float %b, %a2\n  store volatile float %c, {POINTER} %sp")
print("  call void @llvm.kstr.barrier(i32 1)")
for k in range(COUNT):
    print(f"  %t{k + 1} = fadd float %t{k}, %v{k}")
print(f"  call void @result(float %t{COUNT})\n  ret void\n}}\ndeclare void @llvm.kstr.barrier(i32)")
