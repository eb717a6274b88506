"""Parses registers.txt. The head of that file explains the notation.

TableGen numbers registers in the order of their record names: by the number of parts, then part by part. Each name has four
parts (R5_1, HW_SP0_0), so that the numbers are those of the table, followed by the constant registers."""
from rows import lines

FULL_CONSTANTS, HALF_CONSTANTS = 2048, 4096


def record(name):
    """R5_b -> R5_1, HW_A0 -> HW_A0_0, HW_SP -> HW_SP0_0"""
    if name.startswith("HW_"):
        return name + ("_0" if name[-1].isdigit() else "0_0")
    return name[:-1] + str("abcd".index(name[-1]))


class Registers:
    """registers: (record, assembly name, number in instruction words, debug number) in order; classes: the columns of
    'class' rows; sets: name -> ranges"""

    def __init__(self, path):
        self.registers, self.classes, self.sets = [], [], {}
        for line in lines(path):
            columns = line.split()
            if columns[0] == "class":
                self.classes.append(columns[1:])
            elif columns[0] == "set":
                self.sets[columns[1]] = columns[2]
            else:
                number, name, assembly, _, _, isa, debug = columns
                assert int(number) == len(self.registers) + 1, "registers are numbered consecutively from 1"
                debug = -1 if debug == "-" else int(debug)
                self.registers.append((record(name), assembly, int(isa, 0) & 0xFFFF, debug))
        self.number = {assembly: i for i, (_, assembly, *_) in enumerate(self.registers)}
        self.constants = {
            cls: [(f"{prefix}{k}_0", f"{text}{k // 4}.{'xyzw'[k % 4]}", k, debug + k) for k in range(count)]
            for cls, prefix, text, count, debug in (("FullCC", "XC", "C", FULL_CONSTANTS, 16384),
                                                    ("HalfCC", "XH", "HC", HALF_CONSTANTS, 32768))
        }

    def members(self, ranges):
        names = []
        for part in ranges.split(","):
            first, _, last = part.partition("-")
            names += [self.registers[i][0] for i in range(self.number[first], self.number[last or first] + 1)]
        return names

    def all(self):
        return self.registers + self.constants["FullCC"] + self.constants["HalfCC"]
