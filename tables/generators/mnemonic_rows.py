"""Parses mnemonics.txt: texts() yields the assembly text of each opcode, with commands as placeholders for operands.

A command is a control character, followed by the indexes of one or two machine operands, each plus 1."""
import re
import sys
from instruction_rows import MEMORY, read_slot, read_instructions
from rows import rows

OPERAND, ADDRESS, TYPES, COMPARE, DIMENSIONS, OFFSET = "\x01\x02\x03\x04\x05\x06"
FIRST_COORDINATE_SOURCE = 1


def command(kind, *operands):
    return kind + "".join(chr(o + 1) for o in operands)


def slots(instruction):
    """(first, end, type) of each hardware operand, destinations first"""
    for first, size, kind in map(read_slot, instruction.layout[2:]):
        yield first, first + size, kind


def memory(instruction):
    kinds = {"global": "g", "private": "p", "generic": "gen"}
    return next((letters for flag, letters in kinds.items() if flag in instruction.flags), "l")


def source(letter, first):
    """The text of an arithmetic source, and the number of its machine operands"""
    registers = [command(OPERAND, first + i) for i in range(2)]
    offsets = [command(OFFSET, first + i) for i in range(3)]
    forms = {"a": (f"{registers[0]}[{registers[1]} + {offsets[2]}]", 3), "l": (f"l[{registers[0]} + {offsets[1]}]", 2),
             "d": (f"l[{offsets[0]}]", 1)}
    return forms.get(letter, (registers[0], 1))


def operands(instruction):
    name, cls = instruction.name, instruction.cls
    forms = {"alu2": r"[adilr]{1,2}$", "alu3": r"[adilr]{3}$", "mov": r"(?<=MOV)[ar][adilr]$|(?<=CVT).$"}
    if cls in forms and (match := re.search(forms[cls], name)) and name not in ("BARYi", "FLATi", "FCHKPTrr", "ICHKPTrr"):
        letters = match[0] if cls != "mov" or len(match[0]) == 1 else match[0][1:]
        if "one-source" in instruction.flags:
            letters = letters[-1]
        texts, position = [command(OPERAND, 0)], 1
        if cls == "mov" and match[0][0] == "a" and len(match[0]) == 2:
            texts, position = [source("a", 0)[0]], 3
        for letter in letters:
            text, size = source(letter, position)
            texts.append(text)
            position += size
        # Tools that parse this text expect the unbalanced bracket.
        return ", ".join(texts) + ("]" if cls == "alu3" and letters[0] in "adl" else "")
    texts = []
    for i, (first, end, kind) in enumerate(slots(instruction)):
        if first == end or end > 200:
            continue
        if kind == MEMORY:
            prefix = memory(instruction)[0] if i < instruction.layout[0] else ""
            texts.append(f"{prefix}[{command(ADDRESS, first, end - 1)}]")
        elif instruction.cls == "tex" and (instruction.defs + instruction.uses)[first:end] == ["imm", "imm"]:
            texts += [f"sample#{command(OPERAND, first + 1)}", f"texture#{command(OPERAND, first)}"]
        else:
            texts.append(command(OPERAND, first))
    return ", ".join(texts)


def render(text, instruction, match):
    names = instruction.defs + instruction.uses
    coordinates = list(slots(instruction))[instruction.layout[0]:][FIRST_COORDINATE_SOURCE:][:1]
    values = {"mem": memory(instruction), "0": match[0]}
    values |= {str(i): (group or "").lower() for i, group in enumerate(match.groups(), 1)}
    for name, kind in (("cvt", TYPES), ("cmp", COMPARE), ("res", OPERAND), ("opc", OPERAND)):
        if name in names:
            values[name] = command(kind, names.index(name))
    if coordinates:
        values["dims"] = command(DIMENSIONS, coordinates[0][0] + 1)
    text = re.sub(r"\{(\w+)\}", lambda m: values[m[1]], text)
    return re.sub(r"\$(\d+)", lambda m: command(OPERAND, int(m[1])), text)


def texts(mnemonics, catalogue):
    """Yields (instruction, text) in the order of opcodes.txt. A tab separates the mnemonic from the operands."""
    patterns = [(re.compile(pattern), mnemonic, *given) for pattern, mnemonic, *given in rows(mnemonics)]
    unused = dict(enumerate(patterns))
    for instruction in read_instructions(catalogue):
        for number, (pattern, mnemonic, *given) in enumerate(patterns):
            if match := pattern.fullmatch(instruction.name):
                break
        else:
            sys.exit(f"{mnemonics}: no row matches {instruction.name}")
        unused.pop(number, None)
        mnemonic = re.sub(r"(?<!_)_(?=$|\$)", " ", mnemonic).replace("__", "_")
        text = operands(instruction) if not given else "" if given[0] == "-" else render(given[0], instruction, match)
        yield instruction, render(mnemonic, instruction, match) + ("\t" + text if text else "")
    for pattern, *_ in unused.values():
        sys.exit(f"{mnemonics}: the row '{pattern.pattern}' matches no opcode, or only opcodes of previous rows")
