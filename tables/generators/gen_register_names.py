#!/usr/bin/env python3
"""registers.txt -> KGPURegisterNames.inc: the assembly names of the registers, by register number."""
import sys
from register_rows import Registers

catalogue, out = sys.argv[1:]
offsets, pool = [], ""
for _, name, *_ in [("", "")] + Registers(catalogue).all():
    offsets.append(len(pool))
    pool += name + "\0"
assert len(pool) < 1 << 16
with open(out, "w") as f:
    f.write('static constexpr char RegisterNames[] = "' + pool.replace("\0", "\\0\"\n\"") + '";\n')
    f.write("static constexpr uint16_t RegisterNameOffsets[] = {" + ", ".join(map(str, offsets)) + "};\n")
