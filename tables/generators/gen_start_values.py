#!/usr/bin/env python3
"""start-values.txt -> StartValues.inc: the values, their registers, and the fields of program objects that contain these."""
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
values = []
for name, variable, words, kernels, directx, gl, field in rows(source):
    values.append((name, variable, 0 if words == "pointer" else words, ", ".join(map(place, (kernels, directx, gl))), field))

with open(out, "w") as f:
    f.write("#ifdef KCLC_START_VALUES\n")
    f.writelines(f"{name},\n" for name, *_ in values)
    f.write("#endif\n#ifdef KCLC_START_REGISTERS\n")
    f.writelines(f'{{"{variable}", {words}, {{{registers}}}}},\n' for _, variable, words, registers, _ in values)
    f.write("#endif\n#ifdef KCLC_START_VALUE_FIELDS\n")
    f.writelines(f"{{&KGPUObjCLProg::{field}, KGPU::StartValue::{name}}},\n" for name, *_, field in values if field != "-")
    f.write("#endif\n")
