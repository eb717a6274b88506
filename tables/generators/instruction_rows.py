"""Parses opcodes.txt. The head of that file explains the notation."""
from rows import lines

CLASSES = "flow mov alu2 alu3 efu tex ldst sync int vec".split()
TYPES = dict(f16=0, f32=1, u16=2, u32=3, s16=4, s32=5, u8=6, u64=6, s8=7, s64=7)
OPERANDS = set("FullRC HalfRC PredRC HWRC UGPRC HUGPRC FullCC HalfCC reg reg|imm imm block sym any mod ... "
               "cmp cvt opc len res attr pix tbase sbase base mode a1".split())
GENERIC = {"load": "mayLoad", "store": "mayStore", "branch": "isBranch", "term": "isTerminator", "barrier": "isBarrier",
           "return": "isReturn", "call": "isCall", "effects": "hasSideEffects", "remat": "isReMaterializable",
           "cheap": "isAsCheapAsAMove", "convergent": "isConvergent", "variadic": ""}


def check(words, known):
    for word in words:
        assert word in known, f"'{word}' is unknown"


def expand(items):
    """'x*3,y' -> ['x', 'x', 'x', 'y']"""
    out = []
    for item in items.split(",") if items != "-" else []:
        name, _, count = item.partition("*")
        out += [name] * int(count or 1)
    return out


IMMEDIATE, REGISTER, MEMORY, REGISTER_OR_IMMEDIATE = 1, 2, 3, 5


def operand_slot(first, size, kind):
    """A hardware operand in the layout table: the index of its first machine operand, their number, and the type of the first"""
    return first | size << 12 | kind << 24


def read_slot(slot):
    return slot & 0xFFF, slot >> 12 & 0xFFF, slot >> 24


def operand_type(kind):
    if kind in ("any", "..."):
        return 0
    if kind == "reg|imm":
        return REGISTER_OR_IMMEDIATE
    if kind[0] == "@":
        return MEMORY
    return REGISTER if kind.lstrip("&") == "reg" or kind.endswith(("RC", "CC")) else IMMEDIATE


class Instruction:
    def __init__(self, line, fields):
        columns = line.split()
        self.name, self.cls, self.isa, self.type, flags, layout, operands, generic, implicit = columns[:9]
        destinations, sources, sizes = layout.split(":")
        self.defs, self.uses = (expand(side) for side in operands.split("="))
        check([kind.lstrip("&@") for kind in self.defs + self.uses], OPERANDS)
        self.layout = [int(destinations), int(sources)]
        first = 0
        for size in (int(s) for s in sizes.split(",") if s):
            self.layout.append(operand_slot(first, size, operand_type((self.defs + self.uses)[first]) if size else 0))
            first += size
        self.generic = set() if generic == "-" else set(generic.split(","))
        check(self.generic, GENERIC)
        self.implicit = {"use": [], "def": []}
        for item in implicit.split(",") if implicit != "-" else []:
            kind, register = item.split(":")
            self.implicit[kind].append(register)
        self.word = int(self.isa) | CLASSES.index(self.cls) << 6
        settings = dict(regs=1) if self.cls == "mov" else {}
        if self.type != "-":
            settings["type"] = TYPES[self.type]
        for flag in flags.split(",") if flags != "-" else []:
            name, _, value = flag.partition("=")
            settings[name] = int(value or 1)
        for name, value in settings.items():
            if self.cls == "ldst" and name == "local":
                continue
            first, last = fields["all"].get(name) or fields[self.cls][name]
            assert value < 1 << last - first + 1, f"{self.name}: {name} does not fit"
            self.word |= value << first
        self.flags = settings.keys()


def read_fields(path):
    """class -> field -> first and last bit in TSFlags, from the lines '#word'."""
    fields = {}
    with open(path) as file:
        for line in file:
            if line.startswith("#word"):
                _, cls, *items = line.split()
                fields[cls] = {}
                for name, _, bits in (item.partition("=") for item in items):
                    first, _, last = bits.partition("-")
                    fields[cls][name] = (int(first), int(last or first))
    return fields


def read_instructions(path):
    """The rows in opcode order."""
    fields = read_fields(path)
    instructions = []
    for line in lines(path):
        new = Instruction(line, fields)
        assert not instructions or instructions[-1].name < new.name, "opcodes have to be unique, and in the byte order of their names"
        instructions.append(new)
    return instructions


# Layouts for LLVM's generic opcodes: copies, and opcodes with a result and no source.
GENERIC_LAYOUTS = [[1, 1] + [operand_slot(i, 1, REGISTER) for i in range(2)], [1, 0, operand_slot(0, 1, REGISTER)]]


def layout_table(instructions):
    """All layout records in an array of words, which begins with the empty record, and the offset of each record."""
    records = {tuple(layout) for layout in [i.layout for i in instructions] + GENERIC_LAYOUTS} - {(0, 0)}
    words, offsets = [0, 0], {(0, 0): 0}
    for record in sorted(records):
        offsets[record] = len(words)
        words += record
    return words, offsets
