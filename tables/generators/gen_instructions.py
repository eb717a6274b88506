#!/usr/bin/env python3
"""opcodes.txt -> KGPUInstructions.td: the TableGen records of the instructions."""
import sys
from instruction_rows import GENERIC, layout_table, read_instructions

MOST_DEFS = 255  # MCInstrDesc::NumDefs has 8 bits

# Operand types only specify the width, since constant, uniform and null registers are allowed everywhere.
OPERANDS = {"FullRC": "FullOp", "HalfRC": "HalfOp", "reg": "AnyOp", "@FullRC": "FullAddress", "@UGPRC": "FullAddress",
            "@imm": "OffsetImm", "reg|imm": "RegOrImm", "mod": "i64imm", "block": "BlockOp", "any": "UnknownOp",
            "...": "variable_ops"}
REGISTER_CLASSES = {"PredRC", "HWRC", "UGPRC", "HUGPRC", "FullCC", "HalfCC"}
# Instructions of these classes can write a register of the other width, with a conversion bit in the modifier word.
CONVERTING = {"alu2", "alu3", "efu"}


def dag(operator, operands, prefix):
    items = [o if o == "variable_ops" else f"{o}:${prefix}{i}" for i, o in enumerate(operands)]
    return f"({operator} {', '.join(items)})" if items else f"({operator})"


def operand(kind):
    return kind if kind in REGISTER_CLASSES else OPERANDS.get(kind, "i32imm")


def definition(kind, cls):
    if cls in CONVERTING and kind in ("FullRC", "HalfRC"):
        return "AnyOp"
    return {"any": "UnknownRegister"}.get(kind) or operand(kind)


def record(instruction, offset):
    outs = [definition(kind.lstrip("&"), instruction.cls) for kind in instruction.defs]
    ins = [operand(kind) for kind in instruction.uses]
    lets = [GENERIC[g] + " = 1" for g in sorted(instruction.generic - {"variadic"})]
    if len(outs) > MOST_DEFS or "variable_ops" in ins and instruction.cls == "int":
        outs, ins = [], ["variable_ops"]
        lets.append("variadicOpsAreDefs = 1")
    clobbers = [f"@earlyclobber $d{i}" for i, kind in enumerate(instruction.defs) if kind[0] == "&"]
    if clobbers:
        lets.append(f'Constraints = "{",".join(clobbers)}"')
    for kind, field in ("use", "Uses"), ("def", "Defs"):
        if registers := instruction.implicit[kind]:
            lets.append(f"{field} = " + " # ".join("cc" if r == "cc" else f"[HW_{r}0_0]" for r in registers))
    word = instruction.word | offset << 51
    body = " { " + " ".join(f"let {l};" for l in lets) + " }" if lets else ";"
    return f"def {instruction.name} : KGPUInst<{word:#x}, {dag('outs', outs, 'd')}, {dag('ins', ins, 's')}>{body}\n"


catalogue, out = sys.argv[1:]
instructions = read_instructions(catalogue)
_, offsets = layout_table(instructions)
with open(out, "w") as f:
    f.writelines(record(i, offsets[tuple(i.layout)]) for i in instructions)
