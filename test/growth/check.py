#!/usr/bin/env python3
"""Checks that compile time doesn't grow exponentially.

Compiles chains of 32 operations, each of which uses the result of the previous one twice. An analysis that visits
both operands recursively would need 2^32 steps. There is a chain for each operation, and for each arithmetic
built-in function and intrinsic of the tables. Other programs have thousands of uses of a variable, many consecutive
loops that depend on each other, and kernels that share functions.

Usage: check.py SOURCE-FOLDER FOLDER-OF-TOOLS. Prints a line for each chain that doesn't compile."""
import resource
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor
from functools import partial
from pathlib import Path

SOURCE, TOOLS = map(Path, sys.argv[1:])
sys.path.append(str(SOURCE / "tables/generators"))
import builtin_rows
import kernels
import shaders

SECONDS, BYTES = 20, 6 << 30  # far more than programs without exponential growth need
OLDEST, NEWEST = "--chip=0x06010000", "--chip=0x44021400"


def set_limits():
    resource.setrlimit(resource.RLIMIT_CPU, (SECONDS, SECONDS))
    resource.setrlimit(resource.RLIMIT_AS, (BYTES, BYTES))


def compile_text(command, text):
    """Returns an error message, or a false value if the program compiles."""
    with tempfile.NamedTemporaryFile("w", suffix=".ll" if command[0] == "run-shader" else ".cl") as file:
        file.write(text)
        file.flush()
        run = subprocess.run([TOOLS / command[0], *command[1:], file.name], preexec_fn=set_limits,
                             stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
    if run.returncode < 0:
        return f"ended by signal {-run.returncode}; the limit is {SECONDS} seconds"
    return run.returncode and (run.stdout.strip() or "fails")


def check(program):
    """Compiles all chains of a program together, which is ten times as fast. If that fails, compiles each separately."""
    command, write, chains = program
    if not compile_text(command, write(chains.values())):
        return []
    faults = {name: compile_text(command, write([chain])) for name, chain in chains.items()}
    return [f"{' '.join(command)}: {name}: {fault}" for name, fault in faults.items() if fault]


def part(chains, size):
    chains = list(chains)
    return [dict(chains[n:n + size]) for n in range(0, len(chains), size)]


def list_programs():
    functions = builtin_rows.table(SOURCE / "tables/builtins.txt")
    head = kernels.write_head(functions)
    write = lambda chains: head + "".join(chains)
    compiler = "kclc", "--link", "--print=nothing", "-cl-std=CL3.0"
    for chains in part(kernels.list_chains(functions), 40):
        yield (*compiler, NEWEST), write, chains
    yield (*compiler, NEWEST), "".join, dict(kernels.list_readers())
    for chains in part(kernels.list_address_chains(), 40):
        yield (*compiler, NEWEST), write, chains
        yield (*compiler, OLDEST, "--64"), write, chains
    for level in "-O0", "-O1", "-O2":
        yield (*compiler, NEWEST, level, "--link-options=-O2"), write, dict(kernels.list_call_chains())
        yield (*compiler, NEWEST, level, "--link-options=-O2"), "".join, dict(kernels.list_shared_functions())
    yield (*compiler, NEWEST), write, dict(kernels.list_loops())
    for stage, name in (shaders.COMPUTE, "compute"), (shaders.PIXEL, "pixel"):
        for chains in part(shaders.list_chains(SOURCE / "tables/intrinsics.txt"), 20):
            first = f"--head={SOURCE}/test/lit/Shaders/Inputs/{name}.ll"
            yield ("run-shader", "--compile", first), partial(shaders.write_shader, stage), chains


with ThreadPoolExecutor(4) as pool:
    faults = sum(pool.map(check, list_programs()), [])
print("\n".join(faults))
sys.exit(bool(faults))
