#!/usr/bin/env python3
"""start-values.txt -> StartValues.inc: the values, their registers, and the fields that name them."""
import sys
from rows import rows

CATEGORIES = {"c": "LGT_INTERNAL_CONST", "r": "LGT_INTERNAL_INPUT", "u": "LGT_INTERNAL_UNIFORM"}


def place(register):
    """'c13.z' as its category and its number."""
    if register == "-":
        return "{}"
    vec4, component = register[1:].split(".")
    return f"{{{CATEGORIES[register[0]]}, {4 * int(vec4) + 'xyzw'.index(component)}}}"


source, out = sys.argv[1:]
values = list(rows(source))

with open(out, "w") as f:
    f.write("#ifdef KCLC_START_VALUES\n")
    f.writelines(f"{row[0]},\n" for row in values)
    f.write("#endif\n#ifdef KCLC_START_REGISTERS\n")
    for _, name, words, *registers, _ in values:
        words = 0 if words == "pointer" else words
        f.write(f'{{"{name}", {words}, {{{", ".join(map(place, registers))}}}}},\n')
    f.write("#endif\n#ifdef KCLC_START_VALUE_FIELDS\n")
    f.writelines(f"{{&KGPUObjCLProg::{row[-1]}, KGPU::StartValue::{row[0]}}},\n" for row in values if row[-1] != "-")
    f.write("#endif\n")
