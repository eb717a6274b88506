#!/usr/bin/env python3
"""intrinsics.txt -> IntrinsicTables.inc: IDs, argument indexes, names, prototypes and attributes."""
import re
import sys
from rows import once, rows

SCALARS = ("i1", "i8", "i16", "i32", "i64", "f16", "f32", "f64")
MEMORY = {"none": "None", "args-read": "ReadArguments", "args": "Arguments",
          "read": "Read", "write": "Write", "any": "Any"}
FACTS = {"convergent": "Convergent", "unwinds": "Unwinds", "deletable": "Deletable",
         "lanes": "DependsOnLanes", "wave": "DependsOnWaveSize", "atomic": "Atomic",
         "elementwise": "Elementwise", "speculatable": "Speculatable", "shared": "Shared", "returns": "Returns"}


def members(row):
    """Expands a row with a range in its name."""
    family = re.fullmatch(r"(.*)\{(\d+)\.\.(\d+)\}", row[0])
    if not family:
        yield row
        return
    for n in range(int(family[2]), int(family[3]) + 1):
        yield [family[1] + str(n), row[1], row[2].replace("{n-1}", str(n - 1)), *row[3:]]


def entry(text):
    """One type as an initializer of TypeEntry."""
    if text in SCALARS:
        return f"Scalar, {text.upper()}"
    if text == "metadata":
        return "MetadataType"
    if text == "p0{}":
        return "EmptyPointer"
    if match := re.fullmatch(r"v(\d+)(\w+)", text):
        return f"Vector, {match[2].upper()}, {match[1]}"
    if match := re.fullmatch(r"p0(\w+)", text):
        return f"Pointer, {match[1].upper()}"
    if match := re.fullmatch(r"=(\d+)", text):
        return f"Same, {match[1]}"
    kind, slot, default = re.fullmatch(r"any(\w+):(\d+)(?:=p0(.*))?", text).groups()
    kind = {"int": "AnyInt", "float": "AnyFloat", "vector": "AnyVector", "ptr": "AnyPointer"}[kind]
    return f"{kind}, {slot}" + (f", {'ToSlot0' if default == '(=0)' else default.upper()}" if default else "")


def split_name(argument):
    """'Slot=i32' as its name and its type."""
    return re.fullmatch(r"(?:([A-Z]\w*)=)?(.*)", argument).groups()


def entries(text):
    """'i32, 2*=0' as three entries."""
    result = []
    for item in text.split(", "):
        count, _, name = split_name(item)[1].rpartition("*")
        result += [entry(name)] * int(count or 1)
    return result


def prototype(result, arguments):
    results = [] if result == "void" else entries(result.strip("{}")) if result[0] == "{" else [entry(result)]
    return results, [] if arguments in ("-", "...") else entries(arguments)


def argument_names(identifier, arguments):
    """An enumeration with the numbers of the named ones."""
    named = [f"{name} = {n}" for n, (name, _) in enumerate(map(split_name, arguments.split(", "))) if name]
    identifier = re.sub(r"^(kgpu|opencl)_", "", identifier)
    return f"namespace {identifier} {{ enum Argument : unsigned {{ {', '.join(named)} }}; }}\n" if named else ""


def attributes(memory, properties):
    """The rest of an intrinsic's record."""
    words = dict(re.findall(r"([a-z]+)(?:\(([^)]*)\))?", properties))
    nocapture = sum(1 << int(n) - 1 for n in words.pop("nocapture", "").split(",") if n)
    return f"MemoryEffect::{MEMORY[memory]}, {' | '.join(FACTS[w] for w in words) or '0'}, {nocapture}"


table, names = [], set()  # name, text of the arguments, prototype, attributes
for row in rows(sys.argv[1]):
    for name, result, arguments, memory, *properties in members(row):
        table.append((once(names, name), arguments, prototype(result, arguments), attributes(memory, " ".join(properties))))
table.sort(key=lambda row: row[0].encode())

# Longest first: shorter prototypes share the entries of longer ones that begin with them.
pool, offsets = [], {}
for types in sorted({tuple(r + p) for _, _, (r, p), _ in table}, key=lambda t: (-len(t), t)):
    if types not in offsets:
        for length in range(len(types) + 1):
            offsets.setdefault(types[:length], len(pool))
        pool += types

identifiers = [name[len("llvm."):].replace(".", "_") for name, *_ in table]

with open(sys.argv[2], "w") as f:
    f.write("#ifdef KCLC_INTRINSIC_IDS\n")
    f.writelines(f"{identifier},\n" for identifier in identifiers)
    f.write("#endif\n#ifdef KCLC_INTRINSIC_ARGUMENTS\n")
    f.writelines(argument_names(identifier, row[1]) for identifier, row in zip(identifiers, table))
    f.write("#endif\n#ifdef KCLC_INTRINSIC_TABLES\nstatic constexpr const char *Names[] = {\n")
    f.writelines(f'"{name}",\n' for name, *_ in table)
    f.write("};\nstatic constexpr TypeEntry Types[] = {\n")
    f.writelines(f"{{{e}}},\n" for e in pool)
    f.write("};\nstatic constexpr IntrinsicRecord Records[] = {\n")
    for name, arguments, (results, parameters), rest in table:
        f.write(f"{{{offsets[tuple(results + parameters)]}, {len(results)}, {len(parameters)}, {str(arguments == '...').lower()}, "
                f"{rest}}}, // {name}\n")
    f.write("};\n#endif\n")
