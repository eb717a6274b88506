"""Prints a compute shader that contains each call of a table and stores its result.

A line is a call in IR without the keyword: "float @llvm.kgpu.fract.f32(float %f)". %i is the index of
the work-item, %f a float, %p a pointer to global memory. An operation after the call, such as
"; fract.f", becomes a check for it in assembly text. Lines that begin with ';' are comments."""
import re
import sys


def split(arguments):
    """Splits at the commas that are not within types and constants."""
    part, depth = "", 0
    for letter in arguments:
        depth += (letter in "<{[(") - (letter in ">}])")
        if letter == "," and not depth:
            yield part.strip()
            part = ""
        else:
            part += letter
    if part.strip():
        yield part.strip()


def type_of(argument):
    """Returns the type without the value after it, which may be a vector."""
    return re.fullmatch(r"(.*?\S)\s+(<[^<]*>|\S+)", argument)[1]


body, declarations = [], {}
for number, line in enumerate(open(sys.argv[1])):
    call = re.fullmatch(r"(([^;].*?) (@[\w.]+)\((.*)\))(?: ; (.*))?\n", line)
    if not call:
        continue
    text, result, name, arguments, operation = call.groups()
    if operation:
        body.append(f"; CODE-DAG: {{{{[ )]}}}}{operation}")
    declarations[name] = f"declare {result} {name}({', '.join(map(type_of, split(arguments)))})"
    if result == "void":
        body.append(f"call {text}")
        continue
    body += [f"%r{number} = call {text}",
             f"%p{number} = bitcast float addrspace(1)* %p to {result} addrspace(1)*",
             f"store volatile {result} %r{number}, {result} addrspace(1)* %p{number}"]

with open(sys.argv[2]) as head:
    known = head.read()
print("define void @main() {\n%i = call i32 @item()\n%f = call float @source(i32 %i)")
print("%d = call i32 @llvm.kgpu.global.iget.reg.i32.p0i32(i32* @dst, i32 0, i32 1)")
print("%p = inttoptr i32 %d to float addrspace(1)*")
print("\n".join(body), "\nret void\n}")
print("\n".join(text for name, text in declarations.items() if name + "(" not in known))
