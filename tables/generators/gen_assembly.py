#!/usr/bin/env python3
"""assembly.txt -> AssemblyText.inc: the texts, compiled to pieces, and the instruction words that they match.

The text of a line "$name = text" is compiled once for each class that uses it."""
import re
import sys

from assembly_rows import GENERATIONS, conditions, generations, lines

chars, char_offsets = "", {}
pieces, parts = [], {}
definitions, names = [], {}


def refer(text):
    """Replaces names with the index of their current definition, since later lines can redefine them."""
    return re.sub(r"\$(\w+|\(\w+\))", lambda match: f"${names[match[1].strip('()')]};", text)


def expand(text):
    while "$" in text:
        text = re.sub(r"\$(\d+);", lambda match: definitions[int(match[1])], text)
    return text


def offset_of(text):
    global chars
    if text not in char_offsets:
        char_offsets[text] = len(chars.encode())
        chars += text + "\0"
    return char_offsets[text]


def field(record, name):
    return f"{record}::{name}" if name else "NoField"


def value(record, text):
    high, _, low = text.rpartition("~")
    return f"{{{field(record, high)}, {field(record, low)}}}"


def width(record, text):
    """The initialiser of a Width: the XOR of up to two fields, of which the first may be a constant."""
    first, _, second = text.partition("^")
    full = "true" if first == "1" else "false"
    return f"{{{full}, {field(record, '' if first.isdigit() else first)}, {field(record, second)}}}"


def pieces_of(text, record):
    """The C++ initialisers of a text's pieces."""
    result = []
    while text:
        if plain := re.match(r"([^{<$]|<(?!\w))+", text):
            result.append(f"{{Piece::Text, {len(plain[0])}, {offset_of(plain[0])}}}")
            text = text[plain.end():]
        elif part := re.match(r"\$(\d+);", text):
            first, count = part_of(int(part[1]), record)
            result.append(f"{{Piece::Part, {count}, {first}}}")
            text = text[part.end():]
        elif text[0] == "{":
            inside, text = text[1:].split("}", 1)
            head, _, rest = inside.partition(":")
            if head[0].islower():
                number, _, full = rest.partition(":")
                extra = f", {width(record, full)}" if full else ""
                result.append(f"{{Piece::{head.capitalize()}, 0, 0, {value(record, number)}{extra}}}")
            elif rest:
                result.append(f"{{Piece::Word, 0, {offset_of(rest)}, {value(record, head)}}}")
            else:
                result.append(f"{{Piece::Number, 0, 0, {value(record, head)}}}")
        else:
            depth = 0
            for bracket in re.finditer(r"<(?=\w)|>", text):
                depth += 1 if bracket[0] == "<" else -1
                if not depth:
                    break
            condition, body = text[1:bracket.start()].split("?", 1)
            text = text[bracket.end():]
            name, operator, number = (re.split(r"([=!])", condition) + ["", 0])[:3]
            inner = pieces_of(body, record)
            if name in GENERATIONS:
                kind = "ForOthers" if operator else "ForGeneration"
                result.append(f"{{Piece::{kind}, {GENERATIONS[name]}, {len(inner)}}}")
            else:
                kind = "If" if operator == "=" else "IfNot"
                result.append(f"{{Piece::{kind}, {number or 0}, {len(inner)}, {value(record, name)}}}")
            result += inner
    return result


def place(new):
    pieces.extend(new)
    return len(pieces) - len(new), len(new)


def part_of(definition, record):
    key = definition, record
    if key not in parts:
        parts[key] = place(pieces_of(definitions[definition], record))
    return parts[key]


def row_of(cells, record):
    text, opcode, fields, supported = cells
    pairs = conditions(opcode, expand(refer(fields)), record)
    same = [pair for pair in pairs if not pair[1].isdigit()] or [("", "")]
    bits = [(field(record, name), number) for name, number in pairs if number.isdigit()]
    first, last = generations(supported)
    start, count = place(pieces_of(refer(text), record))
    return (f"{{{' | '.join(f'{name}.mask()' for name, _ in bits)},\n"
            f"   {' | '.join(f'uint64_t({number}) << {name}.First' for name, number in bits)},\n"
            f"   {{{field(record, same[0][0])}, {field(record, same[0][1])}}}, "
            f"{first}, {last}, {count}, {start}}}")


source, out = sys.argv[1:]
classes, rows = [], []
for kind, line in lines(source):
    if kind == "definition":
        definitions.append(refer(line[1]))
        names[line[0]] = len(definitions) - 1
    elif kind == "class":
        assert int(line[0]) == len(classes)
        current = line[1]
        classes.append((len(rows), *place(pieces_of(refer(line[2]), current))))
    else:
        rows.append(row_of(line, current))

with open(out, "w") as f:
    quoted = "\\0\"\n  \"".join(chars.split("\0")[:-1])
    f.write(f"constexpr char Chars[] =\n  \"{quoted}\";\n")
    f.write("constexpr Piece Pieces[] = {\n  " + ",\n  ".join(pieces) + "};\n")
    f.write("constexpr Row Rows[] = {\n  " + ",\n  ".join(rows) + "};\n")
    ends = [first for first, *_ in classes[1:]] + [len(rows)]
    f.write("constexpr Class Classes[] = {\n  " + ",\n  ".join(
        f"{{{first}, {end}, {count}, {piece}}}" for (first, piece, count), end in zip(classes, ends)) + "};\n")
