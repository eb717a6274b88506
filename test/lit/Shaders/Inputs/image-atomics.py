"""Writes a compute shader that executes each atomic operation on a texel.

image-atomics.py KIND COORDINATES BITS [--without-counters]: the kind of the image, as in
descriptors, the number of its coordinates, and the width of its texels. Work-items 0 to 15
use different texels. Their results have a bit for each operation that returns a wrong
value. Some chips have no 64-bit increments and decrements.
"""
import sys

kind, coordinates, bits = map(int, sys.argv[1:4])
# Both words of wide numbers matter.
FACTOR = 1 if bits == 32 else (1 << 32) + 1
RANGE = 1 << bits


def signed(x):
    return x - RANGE if x >= RANGE // 2 else x


# Operation, its number, operand, and its effect on the texel.
OPERATIONS = [
    ("exchange", 5, 5, lambda old, x: x),
    ("add", 3, 9, lambda old, x: old + x),
    ("and", 7, 6, lambda old, x: old & x),
    ("or", 8, 11, lambda old, x: old | x),
    ("xor", 9, 5, lambda old, x: old ^ x),
    ("minimum", 10, 7, min),
    ("maximum", 11, 12, max),
    ("signed minimum", 10, -3, lambda old, x: min(old, x, key=signed)),
    ("signed maximum", 11, 100, lambda old, x: max(old, x, key=signed)),
    ("compare-exchange", 6, 60, lambda old, x: x),
    ("compare-exchange of another value", 6, 70, lambda old, x: old),
    ("increment", 1, 0, lambda old, x: old + 1),
    ("decrement", 2, 0, lambda old, x: old - 1),
    ("add", 3, 0, lambda old, x: old),
]
if "--without-counters" in sys.argv:
    OPERATIONS = [row for row in OPERATIONS if row[1] > 2]

name = "@llvm.kgpu.image.atomics" + ("64" if bits == 64 else "")
function = f"{name}.p0i8.v{coordinates}i32"
vector, element = f"<{coordinates} x i32>", f"i{bits}"
# Arrays, volumes and cubes have the texels in layer 2.
places = {1: ["%n"], 2: ["%x", "%y"], 3: ["%x", "%y", "2"]}[coordinates]
layer = 2 if coordinates == 3 else 0
print(f"""define void @main() {{
entry:
  %i = call i32 @item()
  %is.first = icmp ult i32 %i, 16
  br i1 %is.first, label %change, label %end
change:
  %n = xor i32 %i, 6
  %x = and i32 %n, 3
  %y = lshr i32 %n, 2
  %index = add i32 %n, {16 * layer}
  %start = {"zext" if bits == 64 else "bitcast"} i32 %index to {element}""")
at = "undef"
for n, place in enumerate(places):
    print(f"  %at{n} = insertelement {vector} {at}, i32 {place}, i32 {n}")
    at = f"%at{n}"
# At first, each texel contains its index.
texel, wrong = "%start", "0"
for n, (what, number, operand, change) in enumerate(OPERATIONS):
    new = operand * FACTOR % RANGE
    expected = texel if what == "compare-exchange" else 1
    values = f"i64 {new}, i64 {expected}" if bits == 64 else f"<2 x i32> <i32 {new}, i32 {expected}>"
    # The type of the data, in an image that can be read and written.
    flags = 0xC2 if what.startswith("signed") else 0xC4
    print(f"  ; {what}\n  %old{n} = call {element} {function}(i8* @image, {vector} {at}, i32 0, {values}, "
          f"<2 x i32> <i32 {kind}, i32 {flags}>, i32 {number}, i32 -1, i32 0, i32 0)")
    print(f"  %differs{n} = icmp ne {element} %old{n}, {texel}\n"
          f"  %bit{n} = select i1 %differs{n}, i32 {1 << n}, i32 0\n"
          f"  %wrong{n} = or i32 {wrong}, %bit{n}")
    wrong = f"%wrong{n}"
    texel = change(texel, new) % RANGE
data = "i64, i64" if bits == 64 else "<2 x i32>"
print(f"""  br label %end
end:
  %wrong = phi i32 [ 0, %entry ], [ {wrong}, %change ]
  %result = uitofp i32 %wrong to float
  call void @result(float %result)
  ret void
}}
declare {element} {function}(i8*, {vector}, i32, {data}, <2 x i32>, i32, i32, i32, i32)
@image = external global i8
!kgpu.symbols.const = !{{!0}}
!0 = !{{i8* @image, i32 15, i32 4, i64 {(16 if bits == 32 else 48) + kind}, i32 4}}""")
