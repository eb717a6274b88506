#!/usr/bin/env python3
"""wrap-own-calls.py OBJECT FUNCTION: makes the linker's option --wrap=FUNCTION apply to calls from its own object file

They refer to the section that contains the function. The linker only replaces its symbol, so let them refer to that.
Calls of the function by itself have no relocation, and aren't wrapped.
"""
import struct
import sys

SYMBOLS, RELOCATIONS = 2, 4  # types of sections
SECTION = 3  # a type of symbols
CALLS = {62: (4,), 183: (282, 283)}  # types of relocations on x86-64 and on 64-bit Arm

path, name = sys.argv[1:]
with open(path, "rb") as file:
    data = bytearray(file.read())


def read(layout, start, size):
    return list(struct.iter_unpack(layout, data[start:start + size]))


machine, start, count = struct.unpack_from("<18xH20xQ12xH", data)
sections = read("<4xI16xQQI20x", start, count * 64)  # type, offset, size, linked section
_, start, size, names = next(section for section in sections if section[0] == SYMBOLS)
symbols = read("<IBxH16x", start, size)  # name, type, section
names = sections[names][1]
functions = [n for n, symbol in enumerate(symbols) if data.startswith(name.encode() + b"\0", names + symbol[0])]
calls = 0
for function in functions:
    for kind, start, size, _ in sections:
        for at in range(start, start + size, 24) if kind == RELOCATIONS else ():
            kind_of_use, used = struct.unpack_from("<8xII", data, at)
            is_section = symbols[used][1:] == (SECTION, symbols[function][2])
            if kind_of_use in CALLS[machine] and (used == function or is_section):
                struct.pack_into("<I", data, at + 12, function)
                calls += 1
if not calls:
    sys.exit(f"{path} has no calls of {name}")
with open(path, "wb") as file:
    file.write(data)
