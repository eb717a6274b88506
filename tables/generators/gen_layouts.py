#!/usr/bin/env python3
"""opcodes.txt -> KGPULayouts.inc: the layout records, which map hardware operands to machine operands."""
import sys
from instruction_rows import GENERIC_LAYOUTS, layout_table, read_instructions

catalogue, out = sys.argv[1:]
words, offsets = layout_table(read_instructions(catalogue))
with open(out, "w") as f:
    f.write("static constexpr uint32_t Layouts[] = {" + ", ".join(map(str, words)) + "};\n")
    for name, record in zip(("CopyLayout", "ResultLayout"), GENERIC_LAYOUTS):
        f.write(f"static constexpr unsigned {name} = {offsets[tuple(record)]};\n")
