#!/usr/bin/env python3
"""texels-across.py COUNT: prints a pixel shader that samples twice and uses the texels after a loop with so many other
loop-carried values."""
import sys

COUNT = int(sys.argv[1])

print("""define void @main() {
entry:
  %uv = call <2 x float> @coordinates()
  %a = call <4 x float> @texel(<2 x float> %uv)
  %b = call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> <i32 0, i32 1>, i32 0, <2 x float> %uv, i32 0)
  %first = extractelement <4 x float> %a, i32 0""")
for k in range(COUNT):
    print(f"  %start{k} = fmul float %first, {k + 1}.0")
print("  br label %loop\nloop:\n  %n = phi i32 [ 0, %entry ], [ %next, %loop ]")
for k in range(COUNT):
    print(f"  %old{k} = phi float [ %start{k}, %entry ], [ %new{k}, %loop ]")
for k in range(COUNT):
    print(f"  %new{k} = fsub float %old{(k + 1) % COUNT}, %old{(k * 5 + 2) % COUNT}")
print("  %next = add i32 %n, 1\n  %more = icmp ult i32 %next, 3\n  br i1 %more, label %loop, label %end\nend:")
print("  %sum0 = fadd float %new0, 0.0")
for k in range(1, COUNT):
    print(f"  %sum{k} = fadd float %sum{k - 1}, %new{k}")
print(f"""  %c = insertelement <4 x float> %b, float %sum{COUNT - 1}, i32 2
  %d = fsub <4 x float> %c, %a
  call void @result(<4 x float> %d)
  ret void
}}""")
