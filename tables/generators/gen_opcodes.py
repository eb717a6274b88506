#!/usr/bin/env python3
"""opcodes.txt -> KGPUOpcodes.inc: the opcode enumerators. Most files include only these, so that they aren't recompiled
after other changes to the table."""
import sys
from instruction_rows import read_instructions

catalogue, out = sys.argv[1:]
with open(out, "w") as f:
    f.writelines(f"{i.name},\n" for i in read_instructions(catalogue))
