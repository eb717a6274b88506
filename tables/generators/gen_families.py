#!/usr/bin/env python3
"""families.txt opcodes.txt -> KGPUFamilies.inc: the names of the sets and maps of opcodes, and their members."""
import re
import sys
from instruction_rows import read_instructions
from rows import rows

families, catalogue, out = sys.argv[1:]
names = [i.name for i in read_instructions(catalogue)]
found = {"set": {}, "map": {}}
for kind, family, count, pattern, *replacement in rows(families):
    members = [name for name in names if re.fullmatch(pattern, name)]
    if kind == "map":
        members = [(name, re.sub(pattern, replacement[0], name)) for name in members]
        missing = [name for _, name in members if name not in names]
        assert not missing, f"{family} maps to unknown opcodes: {missing}"
    assert len(members) == int(count), f"{family} has {len(members)} members, not {count}"
    assert not set(members) & set(found[kind].setdefault(family, [])), f"some members are already in {family}"
    found[kind][family] += members


def listed(items):
    return "{" + ", ".join(items) + "}"


with open(out, "w") as f:
    for kind, entry in ("set", lambda name: name), ("map", lambda pair: listed(pair)):
        macro = f"KGPU_{kind.upper()}"
        f.write(f"#ifdef {macro}_NAMES\n#undef {macro}_NAMES\n" + "".join(f"{name},\n" for name in found[kind]) + "#endif\n")
        f.write(f"#ifdef {macro}S\n#undef {macro}S\n")
        f.writelines(f"{listed(map(entry, members))}, // {name}\n" for name, members in found[kind].items())
        f.write("#endif\n")
