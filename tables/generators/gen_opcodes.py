#!/usr/bin/env python3
"""opcodes.txt -> the opcode enumerators, apart from all other facts: most files need nothing else, so a change of a
row does not compile them again."""
import sys
from instruction_rows import read_instructions

catalogue, out = sys.argv[1:]
with open(out, "w") as f:
    f.writelines(f"{i.name},\n" for i in read_instructions(catalogue))
