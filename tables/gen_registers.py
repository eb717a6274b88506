#!/usr/bin/env python3
"""registers.txt -> TableGen records of the registers and their classes.

TableGen numbers registers by the parts of their record names, so every name has four parts (R5_1, HW_SP0_0): then the
numbers are those of the catalogue and the constant registers follow after them."""
import re
import sys

FULL_CONSTANTS, HALF_CONSTANTS = 2048, 4096


def record(name):
    """R5_b -> R5_1, HW_A0 -> HW_A0_0, HW_SP -> HW_SP0_0"""
    if name.startswith("HW_"):
        return name + ("_0" if name[-1].isdigit() else "0_0")
    return name[:-1] + str("abcd".index(name[-1]))


catalogue, out = sys.argv[1:]
registers, classes, sets = [], [], {}
with open(catalogue) as file:
    for line in file:
        columns = line.split()
        if not columns or columns[0] == "#":
            continue
        if columns[0] == "class":
            classes.append(columns[1:])
        elif columns[0] == "set":
            sets[columns[1]] = columns[2]
        else:
            assert int(columns[0]) == len(registers) + 1
            registers.append((record(columns[1]), *columns[2:]))
number = {name: i for i, (_, name, *_) in enumerate(registers)}


def members(ranges):
    names = []
    for part in ranges.split(","):
        first, _, last = part.partition("-")
        names += [registers[i][0] for i in range(number[first], number[last or first] + 1)]
    return names


constants = {
    cls: [(f"{prefix}{k}_0", f"{text}{k // 4}.{'xyzw'[k % 4]}", k) for k in range(count)]
    for cls, prefix, text, count in (("FullCC", "XC", "C", FULL_CONSTANTS), ("HalfCC", "XH", "HC", HALF_CONSTANTS))
}

with open(out, "w") as f:
    for name, assembly, _, _, isa, debug in registers:
        f.write(f'def {name} : KGPUReg<"{assembly}", {int(isa, 0) & 0xFFFF}, {-1 if debug == "-" else debug}>;\n')
    for file, first_debug in ("FullCC", 16384), ("HalfCC", 32768):
        for name, assembly, isa in constants[file]:
            f.write(f'def {name} : KGPUReg<"{assembly}", {isa}, {first_debug + isa}>;\n')
    for name, size, alignment, types, ranges in classes:
        listed = members(ranges) + [constant for constant, _, _ in constants.get(name, [])]
        f.write(f'def {name} : KGPUClass<[{types}], {size}, {alignment}, (add {", ".join(listed)})>;\n')
    for name, ranges in sets.items():
        f.write(f'defvar {name} = [{", ".join(members(ranges))}];\n')
