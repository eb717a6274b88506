#!/usr/bin/env python3
"""wrap-own-calls.py OBJECT FUNCTION...: makes the linker's option --wrap apply to calls of these functions from their own
object file

Such calls refer to the section that begins with the function. The linker only replaces its symbol, so this lets them refer
to that. Calls of a function by itself have no relocation, and aren't wrapped.
"""
import struct
import sys

SYMBOLS, RELOCATIONS = 2, 4  # types of sections
SECTION = 3  # a type of symbols
# The types and the addend of relocations for calls, on x86-64 and on 64-bit Arm. Jump tables have relocations of the same
# types with other addends.
CALLS = {62: ((2, 4), -4), 183: ((282, 283), 0)}

path, *wrapped = sys.argv[1:]
with open(path, "rb") as file:
    data = bytearray(file.read())


def read(layout, start, size):
    return list(struct.iter_unpack(layout, data[start:start + size]))


machine, start, count = struct.unpack_from("<18xH20xQ12xH", data)
sections = read("<4xI16xQQI20x", start, count * 64)  # type, offset, size, linked section
_, start, size, names = next(section for section in sections if section[0] == SYMBOLS)
symbols = read("<IBxHQ8x", start, size)  # name, type, section, offset in the section
names = sections[names][1]
calls = [(at, used) for kind, start, size, _ in sections if kind == RELOCATIONS
         for at, (relocation_type, used, addend) in zip(range(start, start + size, 24), read("<8xIIq", start, size))
         if relocation_type in CALLS[machine][0] and addend == CALLS[machine][1]]
for name in wrapped:
    functions = [n for n, symbol in enumerate(symbols) if data.startswith(name.encode() + b"\0", names + symbol[0])]
    own_calls = [at for at, used in calls for n in functions
                 if used == n or symbols[used][1:] == (SECTION, *symbols[n][2:])]
    if not own_calls:
        sys.exit(f"{path} has no calls of {name}")
    for at in own_calls:
        struct.pack_into("<I", data, at + 12, functions[0])
with open(path, "wb") as file:
    file.write(data)
