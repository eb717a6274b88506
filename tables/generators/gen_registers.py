#!/usr/bin/env python3
"""registers.txt -> TableGen records of the registers and their classes."""
import sys
from register_rows import Registers

catalogue, out = sys.argv[1:]
table = Registers(catalogue)
with open(out, "w") as f:
    f.writelines(f"def {name} : KGPUReg<{isa}, {debug}>;\n" for name, _, isa, debug in table.all())
    for name, size, alignment, types, ranges in table.classes:
        members = table.members(ranges) + [constant[0] for constant in table.constants.get(name, [])]
        # Nothing allocates constant registers, and to count them takes the scheduler long.
        body = " { let GeneratePressureSet = 0; }" if name in table.constants else ";"
        f.write(f'def {name} : KGPUClass<[{types}], {size}, {alignment}, (add {", ".join(members)})>{body}\n')
    for name, ranges in table.sets.items():
        f.write(f'defvar {name} = [{", ".join(table.members(ranges))}];\n')
