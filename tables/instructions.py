"""Reading opcodes.txt, which explains its notation in its first lines. A row that breaks the notation stops the build."""

CLASSES = "flow mov alu2 alu3 efu tex ldst sync int vec".split()
TYPES = dict(f16=0, f32=1, u16=2, u32=3, s16=4, s32=5, u8=6, u64=6, s8=7, s64=7)


def expand(items):
    """'x*3,y' -> ['x', 'x', 'x', 'y']"""
    out = []
    for item in items.split(",") if items != "-" else []:
        name, _, count = item.partition("*")
        out += [name] * int(count or 1)
    return out


class Instruction:
    def __init__(self, line, fields):
        columns = line.split()
        self.name, self.cls, self.isa, self.type, flags, layout, operands, generic, implicit = columns[:9]
        destinations, sources, sizes = layout.split(":")
        self.layout = (int(destinations), int(sources), *(int(s) for s in sizes.split(",") if s))
        self.defs, self.uses = (expand(side) for side in operands.split("="))
        self.generic = set() if generic == "-" else set(generic.split(","))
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


def read_instructions(path):
    """The rows in opcode order; the lines '#word' say where the flags stand in the target word."""
    fields, instructions = {}, []
    with open(path) as file:
        for line in file:
            if line.startswith("#word"):
                _, cls, *items = line.split()
                fields[cls] = {}
                for name, _, bits in (item.partition("=") for item in items):
                    first, _, last = bits.partition("-")
                    fields[cls][name] = (int(first), int(last or first))
            elif line.strip() and line[0] != "#":
                instructions.append(Instruction(line, fields))
    names = [i.name for i in instructions]
    assert names == sorted(names), "opcodes are numbered in the byte order of their names"
    return instructions


# Layouts of the infrastructure's own opcodes that have hardware operands: COPY, and one result without sources.
GENERIC_LAYOUTS = [(1, 1, 1, 1), (1, 0, 1)]


def layout_table(instructions):
    """All layout records in one array of words, the empty record first, and the offset of each. A record that is the
    end of a longer one lies inside it."""
    records = {i.layout for i in instructions} | {(0, 0), *GENERIC_LAYOUTS}
    words, offsets = [], {}
    for record in sorted(records, key=lambda r: (r != (0, 0), -len(r), r)):
        for other, start in offsets.items():
            if other[-len(record):] == record:
                offsets[record] = start + len(other) - len(record)
                break
        else:
            offsets[record] = len(words)
            words += record
    return words, offsets
