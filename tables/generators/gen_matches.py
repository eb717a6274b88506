#!/usr/bin/env python3
"""mnemonics.txt opcodes.txt -> AsmMatches.inc: the match table of the assembly parser, with the operands of each opcode.

It is generated from the texts of the instruction printer. Rows are sorted by mnemonic, number of operands, and operands,
which is the order in which the parser tries them."""
import re
import sys
from mnemonic_rows import ADDRESS, COMPARE, DIMENSIONS, OFFSET, TYPES, texts

# Operand kinds, numbered after the fixed words of the texts. Memory addresses can't be parsed.
KINDS = "Half Full Hardware Predicate ConstantZero Compare Types Immediate Address RegisterOrImmediate".split()
REGISTERS = dict(HalfRC="Half", FullRC="Full", HWRC="Hardware", PredRC="Predicate", FullCC="ConstantZero")
PIECE = re.compile(r"[\x01\x03-\x06].|\x02..|\.?[^\s,.\[\]\x01-\x06]+|[\[\].]", re.S)

mnemonics, catalogue, out = sys.argv[1:]


def kind(piece, instruction):
    """The kind of a piece of text, and the machine operand that it is parsed to; (word, None) for a fixed word."""
    command = piece[0]
    if command > "\x06":
        return piece, None
    operand = ord(piece[1]) - 1
    if command in (ADDRESS, DIMENSIONS):
        return "Address", None
    if command in (TYPES, COMPARE, OFFSET):
        return {TYPES: "Types", COMPARE: "Compare", OFFSET: "Immediate"}[command], operand
    machine = (instruction.defs + instruction.uses)[operand].lstrip("&@")
    default = "RegisterOrImmediate" if machine.startswith("reg") else "Immediate"
    return REGISTERS.get(machine, default), operand


statements = []
for opcode, (instruction, text) in enumerate(texts(mnemonics, catalogue)):
    # NOP is the only instruction whose text begins with an operand.
    pieces = PIECE.findall(text if instruction.name != "NOP" else "nop")
    mnemonic = pieces.pop(0) if pieces and pieces[0][0] > "\x06" else ""
    statements.append((mnemonic, opcode, [kind(piece, instruction) for piece in pieces]))

words = sorted({name for _, _, pieces in statements for name, operand in pieces if name not in KINDS})
numbers = {name: number for number, name in enumerate(words + KINDS, 1)}
matches = sorted((mnemonic, len(pieces), [numbers[name] for name, _ in pieces], opcode, pieces)
                 for mnemonic, opcode, pieces in statements)
pool, rows = {}, []
for mnemonic, count, kinds, opcode, pieces in matches:
    # Pairs of a kind and the index of the machine operand plus 1. Two zeros terminate the list.
    data = tuple(byte for name, operand in pieces for byte in (numbers[name], 0 if operand is None else operand + 1))
    rows.append((mnemonic, opcode, pool.setdefault(data, sum(len(other) + 2 for other in pool))))

with open(out, "w") as f:
    f.write("enum OperandKind : uint8_t {\n  " + f"NumWords = {len(words)},\n  " + ",\n  ".join(KINDS) + "};\n")
    f.write("static constexpr StringLiteral Words[] = {\n  " + ", ".join(f'"{word}"' for word in words) + "};\n")
    f.write("static constexpr uint8_t Operands[] = {\n  " +
            ",\n  ".join(", ".join(map(str, data + (0, 0))) for data in pool) + "};\n")
    f.write("// Opcodes are counted from the first one of the catalogue.\n"
            "static constexpr struct { uint16_t Opcode, FirstOperand; } Matches[] = {\n  " +
            ",\n  ".join(f"{{{opcode}, {first}}}" for _, opcode, first in rows) + "};\n")
    starts = {mnemonic: number for number, (mnemonic, _, _) in reversed(list(enumerate(rows)))}
    f.write("static constexpr struct { StringLiteral Text; uint16_t FirstMatch; } Mnemonics[] = {\n  " +
            ",\n  ".join(f'{{"{mnemonic}", {starts[mnemonic]}}}' for mnemonic in sorted(starts)) + "};\n")
