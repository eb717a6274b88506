"""Runs the latency handler on random functions, then follows random paths through them and verifies that
no register is accessed before its wait. The cycles and flags that two accesses require are defined here a
second time, from the hardware's point of view.

    latency-walks.py NUMBER-OF-FUNCTIONS
"""
import random
import re
import subprocess
import sys
import tempfile

JOIN, SY, SS = 1 << 21, 1 << 12, 1 << 13
FULL, HALF = [f"$r0_{i}" for i in range(4)], [f"$hr0_{i}" for i in range(2)]
UNIFORM, HALF_UNIFORM = ["$ur0_0"], ["$hur0_0", "$hur0_1"]  # the halves share its storage
NULLS = ", $hw_null0_0" * 3

# Unit and text of an instruction: f h u v are registers,
# F two consecutive ones, A the addend of a mad.
INSTRUCTIONS = [
    ("alu", "f = IADDrr f, f, 1"), ("alu", "f = ISHLri f, 2, 1"), ("alu", "h = HIADDrr h, h, 1"),
    ("alu", "f = IADDrr u, f, 1"), ("alu", "h = HIADDrr v, h, 1"), ("alu", "f = FMAD32rrr f, f, A, 1"),
    ("alu", "F = IADDrr F, f, 147457"), ("alu", "$hw_a0_0 = IMOVAr h, 1"), ("alu", "u = IMOVSri f, 0, 1"),
    ("alu", "$p0_0 = UCMP32rr f, f, 0, 16777217"), ("alu", "f = IMOVra F, $hw_a0_0, 0, 274877906945"),
    ("scalar", "u = IADDrr u, u, 1"), ("scalar", "v = HIADDrr v, v, 1"),  # only uniform registers
    ("efu", "f = FRCPr f, 1"), ("efu", "h = HEXP2r h, 1"),
    ("global", "f = FLOADg f, 0, 1, 1"), ("global", "FSTOREg f, 0, f" + NULLS + ", 1, 1"),
    ("local", "F = ILOADl f, 0, 2, 1"), ("local", "ISTOREl f, 0, f" + NULLS + ", 1, 1"),
]
UNITS = {re.search(r"[A-Z]\w{3,}", text)[0]: unit for unit, text in INSTRUCTIONS if unit != "scalar"}


def random_instruction(rng):
    pools = {"f": FULL, "F": FULL[:3], "A": FULL, "h": HALF, "u": UNIFORM, "v": HALF_UNIFORM}
    text = re.sub(r"(?<![\w$])[fFAhuv]\b", lambda m: rng.choice(pools[m[0]]), rng.choice(INSTRUCTIONS)[1])
    if not text.endswith(", 147457"):
        return text
    # The verifier requires the other registers of a repetition as implicit operands.
    written, read = [f"$r0_{int(first) + 1}" for first in re.findall(r"\$r0_(\d)", text)[:2]]
    return f"{text}, implicit-def {written}, implicit {read}"


def make_function(seed):
    rng = random.Random(seed)
    blocks = rng.randrange(1, 9)
    lines = ["---", f"name: f{seed}", "body: |"]
    for number in range(blocks):
        lines.append(f"  bb.{number}:")
        lines += ["    " + random_instruction(rng) for _ in range(rng.randrange(1, 7))]
        if number == blocks - 1:
            lines.append("    END 0")
        else:
            if rng.random() < 0.7:
                lines.append(f"    BRANCH $p0_0, %bb.{rng.randrange(blocks)}, 17")
            if rng.random() < 0.2:
                lines.append(f"    JUMP %bb.{rng.randrange(blocks)}, 1")
    return lines + ["..."]


def uniform(register):
    return "ur" in register


def special(register):
    return register[1] == "p" or "hw_a" in register


def needed_wait(before, unit, writes, addend, register, joined):
    """Cycles and flags between two accesses of registers that overlap."""
    old_unit, old_writes, old_register = before
    same = old_unit == unit and writes
    if old_unit in ("alu", "flow") and not old_writes:
        return 0, 0
    if old_unit == "alu":
        if uniform(old_register):
            return 0, SS
        if unit != "alu":
            return 7, 0
        return 0 if writes else 7 if special(register) else 4 if joined or not addend else 2, 0
    if not old_writes:
        return 0, 0 if same or not writes else SS
    if old_unit == "scalar":
        return (0, 0) if same else (2, 0) if unit == "scalar" else (0, SS)
    if old_unit == "global":
        return 0, 0 if same else SY
    return 0, SS


def accesses(line):
    """Returns its opcode, modifier word and unit, the registers as (name, writes, is an addend, cycle), its cycles."""
    results, opcode, operands = re.fullmatch(r"(?:(.*) = )?([A-Z]\w+) ?(.*?)(?:, implicit.*)?", line).groups()
    word = int(operands.split(", ")[-1])
    repeat, registers = word >> 17 & 7, []

    def add(name, writes, row, addend=False):
        file, component = name[:-1], int(name[-1])
        registers.extend((file + str(component + i), writes, addend, i if repeat else 0) for i in range(row))

    for position, name in enumerate(re.findall(r"\$\w+", operands)):
        if "null" not in name:
            advances = word >> 14 + position & 1 and repeat
            relative = word >> 37 & 127 if position == 0 else 0
            add(name, False, relative or (repeat + 1 if advances else 1), opcode == "FMAD32rrr" and position == 2)
    if results:
        add(results, True, 2 if opcode == "ILOADl" else repeat + 1)
    unit = UNITS.get(opcode, "flow")
    if unit == "alu" and all(uniform(name) for name, *_ in registers):
        return opcode, word, "scalar", registers, 0
    return opcode, word, unit, registers, {"alu": repeat + 1, "flow": 1}.get(unit, 0)


def overlapping(register):
    if not uniform(register):
        return [register]
    return UNIFORM + HALF_UNIFORM if register in UNIFORM else UNIFORM + [register]


def walk(name, blocks, rng):
    pending, clock, block, last_join = {}, 100, 0, 0
    for _ in range(60):
        next_block = block + 1
        for line in blocks[block]:
            opcode, word, unit, registers, cycles = accesses(line)
            if opcode == "END":
                return
            if opcode == "NOP":
                cycles = int(line.split()[1][:-1]) + 1
            elif unit in ("alu", "scalar") and not word >> 17 & 7:
                cycles += word >> 14 & 3
            last_join = clock if word & JOIN else last_join
            pending = {key: (cycle, flags & ~word) for key, (cycle, flags) in pending.items()}
            for register, writes, addend, offset in registers:
                for key, (cycle, waits) in pending.items():
                    if key[2] in overlapping(register):
                        need, flags = needed_wait(key, unit, writes, addend, register, last_join > cycle)
                        missing = flags & waits or clock + offset < cycle + need
                        assert not missing, f"{name}: '{line}' uses {register} too early after {key}"
            for register, writes, addend, offset in registers:
                # The flags have to be set after this access.
                # The scalar unit needs a separate cycle.
                pending[unit, writes, register] = clock + offset - (unit == "scalar"), SS | SY
            clock += cycles
            target = re.search(r"%bb\.(\d+)", line)
            if target and (opcode == "JUMP" or rng.random() < 0.5):
                next_block = int(target[1])
                break
        block = next_block


count = int(sys.argv[1])
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    declarations = [f"  define void @f{i}() {{ ret void }}" for i in range(count)]
    source.write("\n".join(["--- |", '  target triple = "kgpu"', *declarations, "...",
                            *(line for i in range(count) for line in make_function(i)), ""]))
    source.flush()
    output = subprocess.run(["kclc-llc", "-run-pass=kgpu-pre-latency,kgpu-latency-handler", source.name],
                            check=True, stdout=subprocess.PIPE, text=True).stdout
functions = output.split("\nname: ")[1:]
assert len(functions) == count
for function in functions:
    function = re.sub(r" /\*.*?\*/| :: .*|\b(killed|dead|renamable|implicit) ", "", function)
    layout = re.split(r"\n  bb\.(\d+).*:\n", function.split("\nbody:")[1])
    blocks = [[line.strip() for line in text.splitlines() if re.match(r"    \S", line) and "successors" not in line]
              for text in layout[2::2]]
    numbers = {int(number): position for position, number in enumerate(layout[1::2])}
    blocks = [[re.sub(r"%bb\.(\d+)", lambda m: f"%bb.{numbers[int(m[1])]}", line) for line in block] for block in blocks]
    for seed in range(30):
        walk(function.split()[0], blocks, random.Random(seed))
