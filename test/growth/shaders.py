"""Generates shaders with a chain for each operation and each arithmetic intrinsic.

A chain begins with a uniform or a divergent value, and its result is used as an address. In pixel shaders, it is
used as texture coordinates, and as the condition to discard a lane."""
import re
from rows import rows

STEPS = 32
OPERATIONS = {"float": ["fadd fast", "fmul fast", "fdiv"], "i32": ["add", "sub", "mul", "xor", "and", "shl", "lshr", "udiv"]}
OTHER = {"float": "fmul", "i32": "add"}
SUFFIX = {"float": "f32", "i32": "i32"}
TYPES = {"anyint": "i32", "anyfloat": "float"}
REFUSED = {"llvm.kgpu.tan"}  # not supported in shaders


# For each stage: its start, the use of a chain's result A, and the output of the sum B of these uses.
COMPUTE = """define void @main() {
  %item = call i32 @item()
  %lane = call float @source(i32 %item)
  %word = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @src, i32 0, i32 1)
  %all = bitcast i32 %word to float
""", """  %bN = bitcast float A to i32
  %pN = inttoptr i32 %bN to i32 addrspace(1)*
  %tN = call <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)* %pN, i32 0, i32 0, i32 16)
""", """  %seen = extractelement <4 x float> B, i32 0
  call void @result(float %seen)
  ret void
}
declare <4 x float> @llvm.kgpu.load.readonly.memory.v4f32.p1i32(i32 addrspace(1)*, i32, i32, i32)
"""
PIXEL = """@scale = external constant float
!kgpu.symbols.const = !{!2000}
!2000 = !{float* @scale, i32 1, i32 1, i64 4503599627370496, i32 8}
declare float @llvm.kgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32, i32, i32, <2 x i32>, i32, <8 x float>, i32)
define void @main() {
  %uv = call <2 x float> @coordinates()
  %wide = shufflevector <2 x float> %uv, <2 x float> zeroinitializer, <8 x i32> <i32 0, i32 1, i32 2, i32 2, i32 2, i32 2, i32 2, i32 2>
  %lane = extractelement <2 x float> %uv, i32 0
  %all = call float @llvm.kgpu.global.fget.reg.f32.p0f32(float* @scale, i32 0, i32 1)
""", """  %cN = fcmp oeq float A, 0.0
  call void @llvm.kgpu.kill(i1 %cN)
  %gN = insertelement <8 x float> %wide, float A, i32 4
  %tN = call <4 x float> @llvm.kgpu.fsample.v4f32.v8f32.i32(i32 32, i32 -1, i32 -1, <2 x i32> zeroinitializer, i32 4, <8 x float> %gN, i32 0)
""", """  call void @result(<4 x float> B)
  ret void
}
"""


class Shader:
    def __init__(self, stage):
        self.begin, self.use, self.end = stage
        self.lines, self.declarations, self.seen = [], set(), "zeroinitializer"

    def add(self, text):
        """Adds an instruction, and returns its result."""
        self.lines.append(f"  %v{len(self.lines)} = {text}\n")
        return f"%v{len(self.lines) - 1}"

    def convert(self, value, source, target):
        return value if source == target else self.add(f"bitcast {source} {value} to {target}")

    def step(self, kind, name, arguments, a, b):
        """Adds operation 'name' or, if there are arguments, a call of it. Arguments are types or constants."""
        if not arguments:
            return self.add(f"{name} {kind} {a}, {b}")
        values = [text if " " in text else f"{text} {self.convert((a, b)[n % 2], kind, text)}" for n, text in enumerate(arguments)]
        self.declarations.add(f"declare {kind} @{name}({', '.join(text.split()[0] for text in arguments)})\n")
        return self.add(f"call {kind} @{name}({', '.join(values)})")

    def add_chain(self, kind, name, arguments, first):
        a = c = self.convert(first, "float", kind)
        b = self.add(f"{OTHER[kind]} {kind} {a}, {a}")
        for _ in range(STEPS):
            next = self.step(kind, name, arguments, a, b)
            a, b, c = next, self.add(f"{OTHER[kind]} {kind} {b}, {a}"), self.step(kind, name, arguments, c, c)
        for last in a, b, c:
            number = str(len(self.lines))
            self.lines.append(self.use.replace("N", number).replace("A", self.convert(last, kind, "float")))
            self.seen = self.add(f"fadd <4 x float> %t{number}, {self.seen}")

    def __str__(self):
        return self.begin + "".join(self.lines) + self.end.replace("B", self.seen) + "".join(sorted(self.declarations))


def find_intrinsics(catalogue):
    """Yields result type, name and arguments of elementwise intrinsics."""
    for name, result, arguments, _, *facts in rows(catalogue):
        if not any("elementwise" in fact for fact in facts) or name in REFUSED:
            continue
        slots, types = {}, []
        for text in [result] + re.sub(r"(\d)\*(=\w+)", lambda m: ", ".join([m[2]] * int(m[1])), arguments).split(", "):
            kind, _, slot = text.rpartition(":")
            if kind:
                slots[slot] = TYPES[kind]
            types.append(slots[slot.strip("=")] if kind or text[0] == "=" else f"{text} 1")
        yield types[0], ".".join([name, *(SUFFIX[kind] for kind in slots.values())]), types[1:]


def list_chains(catalogue):
    for kind, names in OPERATIONS.items():
        for name in names:
            yield f"{name} of {kind}", (kind, name, [])
    for chain in find_intrinsics(catalogue):
        yield chain[1], chain


def write_shader(stage, chains):
    shader = Shader(stage)
    for chain in chains:
        for first in "%lane", "%all":
            shader.add_chain(*chain, first)
    return str(shader)
