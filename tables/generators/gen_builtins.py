#!/usr/bin/env python3
"""builtins.txt -> BuiltinTables.inc: the built-in functions as constant arrays. These contain no pointers, so that they
need no relocations when the library is loaded."""
import sys
from builtin_rows import VARIADIC, split_vector, table

SPACES = "private global constant local generic".split()
PRAGMA = "pragma "
FEATURE = "feature "

catalogue, out = sys.argv[1:]
rows = table(catalogue)


class Pool:
    """An array that contains each of several sequences once."""

    def __init__(self):
        self.items, self.places = [], {}

    def add(self, sequence):
        if sequence not in self.places:
            self.places[sequence] = len(self.items)
            self.items += sequence
        return self.places[sequence]


texts, types, signatures = Pool(), {}, Pool()


def enumerator(text):
    """size_t -> SizeT, image2d_ro -> OCLImage2dRO as Clang has it"""
    parts = [part.capitalize() if part != "msaa" else "MSAA" for part in text.split("_")]
    return "OCL" + "".join(parts[:-1]) + parts[-1].upper() if text.startswith("image") else "".join(parts)


def type_number(text):
    pointer = text.endswith("*")
    *words, base = text.rstrip("*").split()
    element, width = split_vector(base)
    space = next((w for w in words if w in SPACES), "unnamed") if pointer else "none"
    cells = (f"BuiltinElement::{enumerator(element)}", width, f"BuiltinPointer::{enumerator(space)}",
             *(str(q in words).lower() for q in ("const", "volatile", "atomic")))
    return types.setdefault(cells, len(types))


def params(row):
    return [p for p in row.params if p != VARIADIC]


def signature(row):
    return signatures.add(tuple(map(type_number, (row.result, *params(row)))))


def condition(row):
    """The required language version, extension and chip feature."""
    version, extension, feature = 100, "none", -1
    for text in row.conditions:
        if text in ("cl2", "cl3"):
            version = int(text[2:]) * 100
        elif text.startswith(PRAGMA):
            extension = text[len(PRAGMA):]
        elif text.startswith(FEATURE):
            feature = text[len(FEATURE):]
    return version, extension, feature


families = {row.name: row for row in reversed(rows) if row.name == row.family}
functions = sorted((row for row in rows if row.result), key=lambda row: row.family)
runs = {64: {}, 32: {}}
for number, row in enumerate(functions):
    for width in row.targets:
        runs[width].setdefault(row.family, []).append(number)

conditions = sorted({condition(row) for row in families.values()}, key=str)


def has_mark(row, mark):
    return str(mark in families[row.family].conditions).lower()


def run(name, width):
    found = runs[width].get(families[name].alias or name, [])
    assert found == list(range(found[0], found[0] + len(found))) if found else True, name
    return found


with open(out, "w") as f:
    def array(kind, name, cells):
        f.write(f"static constexpr {kind} {name}[] = {{\n")
        for i in range(0, len(cells), 8):
            f.write("  " + " ".join(f"{c}," for c in cells[i:i + 8]) + "\n")
        f.write("};\n")

    family_numbers = {name: i for i, name in enumerate(sorted(families, key=str.encode))}
    cells = [f"{{{texts.add(row.name + chr(0))}, {signature(row)}, {family_numbers[row.family]}, {len(params(row))}, "
             f"{str(VARIADIC in row.params).lower()}, {has_mark(row, 'shared')}, {has_mark(row, 'whole')}}}" for row in functions]
    called = []
    for name in family_numbers:
        wide, narrow = run(name, 64), run(name, 32)
        assert len(wide) == len(narrow), name
        called.append(f"{{{texts.add(name + chr(0))}, {wide[0] if wide else 0}, {narrow[0] if narrow else 0}, {len(wide)}, "
                      f"{conditions.index(condition(families[name]))}, {str('floats' in families[name].conditions).lower()}}}")

    f.write("static constexpr char Texts[] =\n")
    for text in texts.places:
        f.write(f'  "{text[:-1]}\\0"\n')
    f.write(";\n")
    array("BuiltinTypeCode", "Types", ["{" + ", ".join(map(str, cells)) + "}" for cells in types])
    array("uint16_t", "Signatures", signatures.items)
    array("BuiltinFunction", "Functions", cells)
    array("uint16_t", "FunctionsByName", sorted(range(len(functions)), key=lambda i: functions[i].name.encode()))
    array("BuiltinCondition", "Conditions",
          [f"{{{v}, Extension::{e}, {n}}}" for v, e, n in conditions])
    array("BuiltinFamily", "Families", called)
