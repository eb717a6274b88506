#!/usr/bin/env python3
"""name-calls.py OBJECT: makes an object call its functions by their names.

Compilers let a function call another one of its file by the place of its
section. Such a call can't be led to a replacement when the library is linked."""
import struct
import sys

SYMBOLS, RELOCATIONS = 2, 4  # kinds of sections
FUNCTION, SECTION = 2, 3  # kinds of symbols
CALL, TO_NEXT = 4, -4  # R_X86_64_PLT32, counted from behind its four bytes

path, = sys.argv[1:]
code = bytearray(open(path, "rb").read())
start, = struct.unpack_from("<Q", code, 40)
size, count = struct.unpack_from("<HH", code, 58)
# Kind, place and length of each section.
sections = [struct.unpack_from("<4xI16xQQ", code, start + size * i) for i in range(count)]


def read(kind, row):
    """The place and the fields of each row in sections of a kind."""
    for found, place, length in sections:
        if found == kind:
            for at in range(place, place + length, struct.calcsize(row)):
                yield at, struct.unpack_from(row, code, at)


symbols = [fields for _, fields in read(SYMBOLS, "<IBBHQQ")]
names = {(section, value): i for i, (_, info, _, section, value, _) in enumerate(symbols)
         if info & 15 == FUNCTION and info >> 4}
for at, (offset, kind, symbol, addend) in read(RELOCATIONS, "<QIIq"):
    _, info, _, section, value, _ = symbols[symbol]
    name = names.get((section, value + addend - TO_NEXT))
    if kind == CALL and info & 15 == SECTION and name:
        struct.pack_into("<QIIq", code, at, offset, kind, name, TO_NEXT)
open(path, "wb").write(code)
