#!/usr/bin/env python3
"""assembly.txt operations.txt -> AssemblerOperations.inc: the attributes of each operation in the assembler.

The fixed bits of an operation are those that all of its rows in assembly.txt have in common. These also contain its
generations."""
import re
import sys

from assembly_rows import GENERATIONS, conditions, generations, lines
from rows import once, rows

# Attributes whose value is an enumerator of this type.
VALUES = {"Reads": "MemoryType", "Writes": "MemoryType", "To": "MoveTarget", "DataType": "LDSTDataType"}

assembly, operations, out = sys.argv[1:]


def attribute(text):
    name, _, value = text.partition("=")
    name = name[0].upper() + name[1:]
    if name in VALUES:
        value = f"unsigned({VALUES[name]}::{value})"
    elif not value or "Mk" in value:
        first, _, last = value.partition("-") if value.startswith("-") else (value, "", "")
        return f"{{Attr::{name}, {GENERATIONS.get(first, 3)}, {GENERATIONS.get(last, 5)}}}"
    return f"{{Attr::{name}, 3, 5, {value}}}"


def balanced(text, brackets):
    """The length of the bracketed group at the start."""
    depth = 0
    for position, character in enumerate(text):
        depth += (character == brackets[0]) - (character == brackets[1])
        if not depth:
            return position + 1


def names(text, record, start="", pinned=(), supported=(3, 5)):
    """Yields (name, fixed fields, generations) for all operations that the text of a row can begin with."""
    if not any(name.startswith(start) and name != start for name in functions):
        text = ""
    if text.startswith("{"):
        end = balanced(text, "{}")
        field, _, words = text[1:end - 1].partition(":")
        if words and field[0].isupper():
            for number, word in enumerate(words.split(",")):
                # Flags before the mnemonic aren't part of the name.
                word = "" if word.startswith("(") else word
                pin = ((len(start), field, number),) if word and number else ()
                yield from names(text[end:], record, start + word, pinned + pin, supported)
            return
    elif text.startswith("<"):
        end = balanced(text, "<>")
        condition, _, body = text[1:end - 1].partition("?")
        generation, _, no = condition.partition("=")
        if generation not in GENERATIONS:
            yield from names(text[end:], record, start, pinned, supported)
            if start and not body.startswith("("):
                yield from names(body + text[end:], record, start, pinned, supported)
            return
        number = GENERATIONS[generation]
        for possible in ((3, number - 1), (number, number)):
            present = (possible[0] == number) != bool(no)
            yield from names((body if present else "") + text[end:], record, start, pinned, possible)
        return
    elif text.startswith("("):
        yield from names(text[balanced(text, "()"):], record, start, pinned, supported)
        return
    elif plain := re.match(r"[\w.]+", text):
        yield from names(text[plain.end():], record, start + plain[0], pinned, supported)
        return
    name = max((name for name in functions if (start + ".").startswith(name + ".")), key=len, default=None)
    if name:
        yield name, {(field, number) for position, field, number in pinned if position < len(name)}, supported


functions, aliases, attributes, known = {}, {}, ["{Attr::None, 0, 0}"], set()
definitions = {}
for cells in rows(operations):
    if header := re.match(r"\[(\w+)\]", cells[0]):
        function = header[1]
    elif alias := re.match(r"(\S+) = (\S+)", cells[0]):
        if alias[1].startswith("$"):
            definitions[alias[1]] = cells[0].split(" = ")[1]
        else:
            aliases[alias[1]] = alias[2]
    else:
        expand = lambda cell: re.sub(r"\$\w+", lambda match: definitions[match[0]], cell)
        new = [attribute(word) for cell in cells[1:] for word in expand(cell).split() if word != "-"]
        for name in cells[0].split():
            once(known, name)
            functions[name] = function, len(attributes), len(new)
        attributes += new

pins, spans, expanded = {}, {}, {}
for kind, line in lines(assembly):
    expand = lambda text: re.sub(r"\$(\w+|\(\w+\))", lambda match: expanded[match[1].strip("()")], text)
    if kind == "definition":
        expanded[line[0]] = expand(line[1])
    elif kind == "class":
        number, record, _ = line
    else:
        text, opcode, fields, supported = line
        row = {pair for pair in conditions(opcode, expand(fields), record) if pair[1].isdigit() and pair[1] != "0"}
        row |= {("Class", number)}
        for name, pinned, possible in names(expand(text), record):
            first, last = (limit(pair) for limit, pair in zip((max, min), zip(generations(supported), possible)))
            if first > last:
                continue
            found = {(record, field, int(value)) for field, value in row | pinned}
            pins[name] = pins.get(name, found) & found
            spans.setdefault(name, set()).update((first, last))


for name in functions:
    if name.islower() and name not in pins and name != "raw_instruction":
        sys.exit(f"{operations}: {name} has no text in assembly.txt")


def base(name):
    """An expression for the instruction word with the fixed fields of an operation."""
    def put(record, field, value):
        places = ", ".join(f"{record}::{part}" for part in field.split("~"))
        return f"put({value}, {places})"
    return " | ".join(put(*pin) for pin in sorted(pins.get(name, ()))) or "0"


numbers = {name: number for number, name in enumerate(functions)}
mnemonics = {name.lower().replace("dcl_const_reg", "dcl_constant_reg"): (number, "false") for name, number in numbers.items()}
mnemonics.update({name: (numbers[other], "true") for name, other in aliases.items()})
used = sorted({re.match(r"\{Attr::(\w+)", row)[1] for row in attributes} - {"None"})
with open(out, "w") as f:
    f.write("#ifdef GET_ATTRIBUTES\nenum class Attr : uint8_t {\n  None,\n  " + ",\n  ".join(used) + "};\n#endif\n")
    f.write("#ifdef GET_OPERATIONS\nconstexpr OperationAttribute Attributes[] = {\n  " + ",\n  ".join(attributes) + "};\n")
    f.write("constexpr OpcodeAttrs Operations[] = {\n  " + ",\n  ".join(
        f'{{"{name}", {function}, {min(spans.get(name, (3,)))}, {max(spans.get(name, (5,)))}, {count}, {first},\n'
        f"   {base(name)}}}" for name, (function, first, count) in functions.items()) + "};\n")
    f.write("constexpr MnemonicAttrs Mnemonics[] = {\n  " + ",\n  ".join(
        f'{{"{name}", {number}, {alias}}}' for name, (number, alias) in sorted(mnemonics.items())) + "};\n#endif\n")
