#!/usr/bin/env python3
"""opcodes.txt -> KGPUProperties.inc: the masks of the properties of each instruction class in TSFlags."""
import sys
from instruction_rows import read_fields

NAMES = dict(mov="MOV", alu2="ALU2", alu3="ALU3", tex="TEX", ldst="LDST", sync="SYNC")

catalogue, out = sys.argv[1:]
with open(out, "w") as f:
    for cls, fields in read_fields(catalogue).items():
        if cls not in NAMES:
            continue
        f.write(f"namespace {NAMES[cls]} {{\n")
        for name, (first, last) in fields.items():
            name = "".join(part[0].upper() + part[1:] for part in name.split("-"))
            mask = (1 << last + 1) - (1 << first)
            f.write(f"inline constexpr InstrProperty {name}{{KIC_{NAMES[cls]}, {mask:#x}}};\n")
        f.write(f"}} // namespace {NAMES[cls]}\n")
