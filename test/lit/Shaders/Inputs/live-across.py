#!/usr/bin/env python3
"""live-across.py VALUES LATE: prints a compute shader that computes some values before a region of high register
pressure, with samples and loads, and uses them after it. If LATE is 1, they are computed after the region. If it is 2,
they are loaded before the region, and added up separately after it."""
import struct
import sys

VALUES, LATE = int(sys.argv[1]), int(sys.argv[2])
names = iter(range(100000))


def number(x):
    """Returns a float constant in the syntax of IR."""
    return "0x%016X" % struct.unpack("<Q", struct.pack("<d", struct.unpack("<f", struct.pack("<f", x))[0]))[0]


def new(text):
    name = f"%v{next(names)}"
    print(f"  {name} = {text}")
    return name


def compute():
    return [new(f"call float @llvm.kgpu.mad.f32(float %x, float {number(1 + k / 8)}, float %y)") for k in range(VALUES)]


print("define void @main() {\n  %i = call i32 @item()\n  %x = uitofp i32 %i to float")
print(f"  %y = fmul float %x, {number(0.25)}")
early = compute() if LATE == 0 else []
print("""  %s = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %sp = inttoptr i32 %s to float addrspace(1)*
  %from = getelementptr float, float addrspace(1)* %sp, i32 %i""")
LOAD = "load volatile float, float addrspace(1)* %from, align 4"
if LATE == 2:
    early = [new(LOAD) for k in range(VALUES)]
crowd = []
for k in range(10):
    texel = new("call <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer,"
                f" i32 2, <2 x float> <float {number(k / 8 + 0.0625)}, float {number(0.25)}>, i32 0)")
    crowd += [new(f"extractelement <4 x float> {texel}, i32 {c}") for c in range(4)]
crowd += [new(LOAD) for k in range(20)]
total = number(0)
for value in crowd:
    total = new(f"fadd float {total}, {value}")
own = total if LATE != 2 else number(0)
for value in early or compute():
    own = new(f"fadd float {own}, {value}")
total = own if LATE != 2 else new(f"fadd float {total}, {own}")
print(f"""  call void @result(float {total})
  ret void
}}
declare float @llvm.kgpu.mad.f32(float, float, float)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)""")
