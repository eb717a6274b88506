"""Allocates random straight-line functions full of register vectors and checks that the result still
computes the same: both are executed with symbolic values.

    random-vectors.py FIRST-SEED LAST-SEED
"""
import random
import re
import subprocess
import sys
import tempfile

NULL = "$hw_null0_0"


def operands(registers):
    return ", ".join(registers + [NULL] * (4 - len(registers)))


def make_function(seed):
    """Returns loads, additions and stores of vectors; longer functions for higher seeds, so that some of them spill."""
    rng = random.Random(seed)
    body, hints, live, count = ["%0:fullrc = IMOVri 5, 1"], [], [], 1

    def new(length):
        nonlocal count
        count += length
        return [f"%{i}" for i in range(count - length, count)]

    def store(vector, offset):
        body.append(f"FSTOREg %0, {offset}, {operands(vector)}, {len(vector)}, 1")

    for i in range(100 + 25 * seed):
        action = rng.random()
        if action < 0.35:
            vector = new(rng.choice([2, 3, 4]))
            hints += [(r, k << 8 | len(vector) - 1 - k) for k, r in enumerate(vector)]
            results = [r + ":fullrc" for r in vector] + ["dead " + NULL] * (4 - len(vector))
            body.append(f"{', '.join(results)} = VFLOADg %0, {i}, {len(vector)}, 1")
            live.append(vector)
        elif action < 0.6 and live:
            a, b = (rng.choice(rng.choice(live)) for _ in range(2))
            live.append(new(1))
            body.append(f"{live[-1][0]}:fullrc = IADDrr {a}, {b}, 1")
        elif live and (action < 0.8 or len(live) > 70):
            store(live.pop(rng.randrange(len(live))), i)
    for vector in live:
        store(vector, 9)
    hint_lines = [f"    - {{ register: '{r}', kind: RegMustVec, values: [ {word} ] }}" for r, word in hints]
    registers = [f"  - {{ id: {i}, class: fullrc }}" for i in range(count)]
    return "\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---", "name: f",
                      "tracksRegLiveness: true", "machineFunctionInfo:", "  registerHints:", *hint_lines,
                      "registers:", *registers, "body: |", "  bb.0:", *("    " + line for line in body),
                      "    END 0", "...", ""])


def check_neighbours(registers, line):
    numbers = [4 * int(n) + int(c) for n, c in (re.fullmatch(r"\$r(\d+)_(\d)", r).groups() for r in registers)]
    assert numbers == list(range(numbers[0], numbers[0] + len(numbers))), "no neighbours: " + line


def run(mir):
    """Returns all values that the function stores to global memory."""
    registers, stack, stores = {}, {}, []
    for line in mir.split("bb.0:\n")[1].splitlines():
        line = re.sub(r" :: .*|:fullrc|\b(killed|dead|renamable|implicit) ", "", line.strip())
        results, opcode, uses = re.fullmatch(r"(?:(.*) = )?(\w+) ?(.*)", line).groups()
        results = [r for r in (results or "").split(", ") if r and r != NULL]
        uses = uses.split(", ")
        value = [registers.get(u, u) for u in uses]
        if opcode == "END":
            return stores
        if opcode == "VFLOADg":
            if results[0][0] == "$":
                check_neighbours(results, line)
            registers.update({r: ("load", uses[1], k) for k, r in enumerate(results)})
        elif opcode == "FSTOREg":
            data = [u for u in uses[2:6] if u != NULL]
            if data[0][0] == "$":
                check_neighbours(data, line)
            stores.append((uses[1], *value[2:2 + len(data)]))
        elif opcode == "IADDrr":
            registers[results[0]] = ("sum", value[0], value[1])
        elif opcode.endswith("LOADp"):
            registers[results[0]] = stack[uses[0]]
        elif opcode.endswith("STOREp"):
            stack[uses[0]] = value[2]
        else:
            assert re.fullmatch(r"[FI]MOVr[ri]", opcode), line
            registers[results[0]] = value[0]
    raise AssertionError("no end")


for seed in range(int(sys.argv[1]), int(sys.argv[2]) + 1):
    with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
        source.write(make_function(seed))
        source.flush()
        allocated = subprocess.run(
            ["kclc-llc", "-verify-machineinstrs", "-run-pass=kgpu-regalloc,virtregrewriter,kgpu-reg-rewriter", source.name],
            check=True, stdout=subprocess.PIPE, text=True).stdout
    assert run(make_function(seed)) == run(allocated), f"seed {seed} computes something else"
