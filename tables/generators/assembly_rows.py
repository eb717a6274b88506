"""Parses assembly.txt: its lines, and the conditions of a row on the fields of an instruction word."""
import re

import rows

GENERATIONS = {"Mk4": 3, "Mk5": 4, "Mk6": 5}
# In these classes, the highest bit of the opcode is a separate field.
HIGH_OPCODE_BIT = ("CInstrIsaFLOW", "CInstrIsaALU3")


def generations(text):
    """The first and the last generation of "Mk5" or "Mk4-Mk5"; all of them for an empty text."""
    first, _, last = text.partition("-")
    return GENERATIONS.get(first, 3), GENERATIONS.get(last or first, 5)


def conditions(opcode, fields, record):
    """The (field, value) pairs of a row; the value may be another field."""
    pairs = re.findall(r"([\w\[\]]+)=(\w+)", fields)
    if opcode != "-":
        number = int(opcode)
        if record in HIGH_OPCODE_BIT:
            pairs.append(("OpCodeHigh", str(number // 16)))
            number %= 16
        pairs.append(("OpCode", str(number)))
    return pairs


def lines(path):
    """Yields (kind, groups) for each line: a definition, the header of a class, or the columns of a row."""
    for line in rows.lines(path):
        if definition := re.match(r"\$(\w+) = (.*)", line):
            yield "definition", definition.groups()
        elif header := re.match(r"\[(\d) (\w+)\] (.*)", line):
            yield "class", header.groups()
        else:
            yield "row", (re.split(r" *\| *", line) + ["", "", ""])[:4]
