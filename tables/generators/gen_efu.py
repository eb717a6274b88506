#!/usr/bin/env python3
"""efu.txt -> EFUTables.inc: one constant array for each function."""
import sys
from rows import lines

source, out = sys.argv[1:]
tables = {}
for line in lines(source):
    words = line.split()
    if words[0].islower():
        current = tables.setdefault(words[0], [])
    else:
        assert not current or len(words) == len(current[0]), "the first row of the function has a different number of columns"
        current.append(words)

with open(out, "w") as f:
    for name, rows in tables.items():
        single = len(rows[0]) == 1
        f.write(f"constexpr {'uint32_t' if single else 'Coefficients'} {name.capitalize()}Table[{len(rows)}] = {{\n")
        for row in rows:
            text = ", ".join("0x" + word for word in row)
            f.write(f"  {text},\n" if single else f"  {{{text}}},\n")
        f.write("};\n")
