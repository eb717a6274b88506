#!/usr/bin/env python3
"""registers.txt -> KGPURegisters.td: the TableGen records of the registers and their classes."""
import sys
from register_rows import Registers

catalogue, out = sys.argv[1:]
table = Registers(catalogue)
with open(out, "w") as f:
    f.writelines(f"def {name} : KGPUReg<{isa}, {debug}>;\n" for name, _, isa, debug in table.all())
    for name, size, alignment, types, ranges in table.classes:
        members = table.members(ranges) + [constant[0] for constant in table.constants.get(name, [])]
        # Constant registers aren't allocated, and tracking their pressure would slow down the scheduler.
        body = " { let GeneratePressureSet = 0; }" if name in table.constants else ";"
        f.write(f'def {name} : KGPUClass<[{types}], {size}, {alignment}, (add {", ".join(members)})>{body}\n')
    for name, ranges in table.sets.items():
        f.write(f'defvar {name} = [{", ".join(table.members(ranges))}];\n')
