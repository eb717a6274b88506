#!/usr/bin/env python3
"""mnemonics.txt opcodes.txt -> KGPUMnemonics.inc: the assembly text of each opcode, in the notation of mnemonic_rows.py."""
import sys
from mnemonic_rows import texts

mnemonics, catalogue, out = sys.argv[1:]
pool, offsets = {"": 0}, []
size = 1
for _, text in texts(mnemonics, catalogue):
    if text not in pool:
        pool[text] = size
        size += len(text) + 1
    offsets.append(pool[text])

assert size < 1 << 16
with open(out, "w") as f:
    f.write("static constexpr char Texts[] =\n")
    for text in pool:
        f.write('    "' + "".join(c if " " <= c <= "~" and c not in '"\\' else f"\\{ord(c):03o}" for c in text) + '\\0"\n')
    f.write(";\nstatic constexpr uint16_t TextOffsets[] = {" + ", ".join(map(str, offsets)) + "};\n")
