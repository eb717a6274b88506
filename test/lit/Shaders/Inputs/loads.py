#!/usr/bin/env python3
"""loads.py COUNT [called]: prints a compute shader with a barrier, which adds up so many loads.
With a second argument, the loads are in a called function."""
import sys

COUNT = int(sys.argv[1])
# A barrier for an address space would be removed, since no store to it precedes the barrier.
START = """  %i = call i32 @item()
  call void @llvm.kstr.barrier(i32 0)"""
MAIN = f"define void @main() {{\n{START}"
IS_CALLED = len(sys.argv) > 2
print("define internal float @sum(i32 %i) noinline {" if IS_CALLED else MAIN)
print("""  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %lane = and i32 %i, 63
  %t0 = uitofp i32 0 to float""")
for k in range(COUNT):
    print(f"  %a{k} = add i32 %lane, {k * 3 % 61}\n  %p{k} = getelementptr float, float addrspace(1)* %sp, i32 %a{k}\n"
          f"  %v{k} = load float, float addrspace(1)* %p{k}\n  %m{k} = fmul float %v{k}, {k + 1.0}\n"
          f"  %t{k + 1} = fadd float %t{k}, %m{k}")
if IS_CALLED:
    print(f"  ret float %t{COUNT}\n}}\n{MAIN}\n  %t{COUNT} = call float @sum(i32 %i)")
print(f"  call void @result(float %t{COUNT})\n  ret void\n}}\ndeclare void @llvm.kstr.barrier(i32)")
