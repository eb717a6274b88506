#!/usr/bin/env python3
"""Tests the generators of tables/: adds valid and invalid rows to the tables, and checks the output or the error message.

Usage: tables.py SOURCE-FOLDER. Prints a line for each fault.
"""

import re
import subprocess
import sys
import tempfile
from pathlib import Path

TABLES = Path(sys.argv[1]) / "tables"
FOLDER = tempfile.TemporaryDirectory()
WORK = Path(FOLDER.name)

# Generator, table, a row to append to it, and a part of the expected message.
MISTAKES = [
    ("gen_chips.py", "chips.txt", "0x44030500 | d305v1 | Mk7.1", "features.txt has no class Mk7.1"),
    ("gen_chips.py", "chips.txt", "0x44030500 | d305v1 | Mk6.3", "features.txt has no value for Mk6.3 in KV_MAX_GPR_FOOTPRINT"),
    ("gen_chips.py", "chips.txt", "0x44020500 | d205v1 | Mk6.1", "d205v1 is already defined"),
    ("gen_builtins.py", "builtins.txt", "cross2 | float(float2,float2) | - | cl20", "'cl20' is no condition"),
    ("gen_builtins.py", "builtins.txt", "cross | T(T,T) | fp x3 |", "_Z5crossDv3_fS_ is already defined"),
    ("gen_builtins.py", "builtins.txt", "cross2 | float(float2,float2) | -", "expected 4, got 3"),
    ("gen_intrinsics.py", "intrinsics.txt", "llvm.kgpu.mine | i32 | i32 | non", "'non' is unknown"),
    ("gen_opcodes.py", "opcodes.txt", "ZERO mov 0 f32 - 1:0:1 FullRC=immediate - -", "'immediate' is unknown"),
    ("gen_opcodes.py", "opcodes.txt", "FADDrr mov 0 f32 - 1:0:1 FullRC=- - -", "byte order of their names"),
    ("gen_words.py", "words.txt", "keywords | ShaderMode | vs=8", "vs is already defined"),
]


def generate(generator, *catalogues):
    run = subprocess.run([sys.executable, "-B", TABLES / "generators" / generator, *catalogues, WORK / "out"],
                         stderr=subprocess.PIPE, text=True)
    return run.stderr if run.returncode else (WORK / "out").read_text()


def extend(catalogue, row):
    text = (TABLES / catalogue).read_text() + row + "\n"
    (WORK / catalogue).write_text(text)
    return WORK / catalogue, text.count("\n")


def find_silent_mistakes():
    for generator, catalogue, row, message in MISTAKES:
        changed, line = extend(catalogue, row)
        others = [TABLES / "features.txt"] if catalogue == "chips.txt" else []
        output = generate(generator, *others, changed)
        if not re.match(re.escape(f"{changed}:{line}: ") + ".*" + re.escape(message), output):
            yield f"{catalogue}: wrong message for '{row}': '{output[:200]}'"


def find_changed_chips():
    """A new class of chips must not change the output for the existing ones."""
    features = TABLES / "features.txt"
    before = generate("gen_chips.py", features, TABLES / "chips.txt").splitlines()
    (WORK / "features.txt").write_text(features.read_text().replace("96/128", "96/128/128"))
    chips, _ = extend("chips.txt", "0x44030500 | d305v1 | Mk6.3")
    after = generate("gen_chips.py", WORK / "features.txt", chips).splitlines()
    for line in set(before) - set(after):
        yield f"chips.txt: a new class changes '{line}'"


def find_silent_limits():
    """The rows of features.txt that limit the number of registers have to be consistent for each class."""
    features = (TABLES / "features.txt").read_text()
    (WORK / "features.txt").write_text(features.replace("8192/12288 | 8192 |", "8192/12288 | 8192/32768 |"))
    output = generate("gen_chips.py", WORK / "features.txt", TABLES / "chips.txt")
    if "features.txt has 32768 for Mk6.2 in KV_REGISTER_FILE_SIZE, but only 16384 in KV_MAX_GPR_FOOTPRINT" not in output:
        yield f"features.txt: wrong message for registers that no lane can use: '{output[:200]}'"


faults = [*find_silent_mistakes(), *find_changed_chips(), *find_silent_limits()]
print("\n".join(faults))
sys.exit(bool(faults))
