#!/usr/bin/env python3
"""Checks the sources for mistakes that compile, but mislead readers.

Usage: check.py SOURCE-FOLDER. Prints a line for each fault.
"""

import os
import re
import subprocess
import sys
from collections import Counter
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

ROOT = Path(sys.argv[1])
LIB = ROOT / "lib"


def find_unlisted_passes(sources):
    """Passes without a row in Passes.def have no dumps, and can't be run by name."""
    listed = set(re.findall(r"^KGPU_PASS\((\w+)\)",
                            "".join(rows.read_text() for rows in LIB.rglob("*.def")), re.M))
    for path, text in sources.items():
        for match in re.finditer(r"(?<!enum )\bclass (\w+)[^;{]*\{", text):
            body = text[match.end():].split("\n};", 1)[0]
            if re.search(r"^  static (inline )?char ID\b", body, re.M) and match[1] not in listed:
                yield f"{path}: {match[1]} has no row in lib/Passes.def"


def read_order(folder):
    """Returns the folders that a CMakeLists.txt adds, in order."""
    text = (folder / "CMakeLists.txt").read_text()
    match = re.search(r"^foreach\((?:FOLDER|STAGE)([\w\s]+)\)", text, re.M)
    return match[1].split() if match else []


def find_includes_down(sources):
    """Components may only include headers of those before them. Programs may include all."""
    orders = {folder: read_order(LIB / folder) for folder in (".", "CodeGen", "Transforms")}
    for path, text in sources.items():
        user = path.relative_to("lib").parts
        if len(user) == 1 or "int main(" in text:
            continue
        for include in re.findall(r'^#include "([^"]+)"', text, re.M):
            used = include.split("/")
            folder = "."
            if used[0] == user[0] and used[0] in orders:
                folder, used, own = used[0], used[1:], user[1:]
            else:
                own = user
            order = orders[folder]
            if used[0] in order and order.index(used[0]) > order.index(own[0]):
                yield f"{path}: includes {include}, of a later component in lib/CMakeLists.txt"


def find_includes_of_front_end(sources):
    """Code that also compiles shaders must not depend on the front end for OpenCL C."""
    for path, text in sources.items():
        if path.parts[1] in ("Transforms", "Disassembler", "Assembly", "CodeGen", "Pipeline"):
            for include in re.findall(r'^#include "((?:FrontEnd|Builtins)/[^"]+)"', text, re.M):
                yield f"{path}: {include} is only for OpenCL C"


def find_full_folders(sources):
    """The files of a folder should fit on a screen."""
    most = 40
    for folder, count in Counter(path.parent for path in sources).items():
        if count > most:
            yield f"{folder}: split the folder by topic: it has {count} files, and {most} are allowed"


def find_unmapped_folders(sources):
    """lib/README.md has to describe each component and its subfolders."""
    named = set(re.findall(r"`([\w/]+)`", (LIB / "README.md").read_text()))
    for folder in sorted({"/".join(path.relative_to("lib").parts[:-1][:2]) for path in sources}):
        if folder and folder not in named:
            yield f"lib/{folder}: add it to lib/README.md"


def find_unread_features(sources):
    """features.txt has to separate the features that the compiler uses from the others."""
    rows, unread = (ROOT / "tables/features.txt").read_text().split("\n%unread\n")
    names = re.compile(r"^[FVW] \d+ \| (\w+)", re.M)
    lib = set(re.findall(r"\w+", "".join([
        *sources.values(), *(path.read_text() for path in LIB.rglob("*.def")),
        (ROOT / "tables/builtins.txt").read_text()])))
    model = set(re.findall(r"\bK[FV]_\w+", "".join(
        path.read_text() for path in (ROOT / "test/model").rglob("*.cpp"))))
    for name in names.findall(rows):
        # Code accesses numbered values relative to the first one.
        if not {name, re.sub(r"_\d+$", "_0", name)} & (lib | model):
            yield f"tables/features.txt: {name} is unused, move it below %unread"
    for name in lib.intersection(names.findall(unread)):
        yield f"tables/features.txt: {name} is used, move it above %unread"


def find_unformatted_files():
    """In unformatted files, later changes would include unrelated formatting."""
    files = [path for folder in ("include", "lib", "test")
             for path in (ROOT / folder).rglob("*") if path.suffix in (".cpp", ".h")]
    parts = os.cpu_count()

    def check(part):
        command = ["clang-format-14", "--dry-run", "-Werror", *files[part::parts]]
        messages = subprocess.run(command, stderr=subprocess.PIPE, text=True).stderr
        return sorted(set(re.findall(r"^(.+?):\d+:\d+: error:", messages, re.M)))

    with ThreadPoolExecutor(parts) as pool:
        for unformatted in pool.map(check, range(parts)):
            for path in unformatted:
                yield f"{Path(path).relative_to(ROOT)}: run clang-format-14 -i on it"


def main():
    sources = {
        path.relative_to(ROOT): path.read_text()
        for path in sorted(LIB.rglob("*"))
        if path.suffix in (".cpp", ".h")
    }
    faults = [
        *find_unlisted_passes(sources),
        *find_includes_down(sources),
        *find_includes_of_front_end(sources),
        *find_full_folders(sources),
        *find_unmapped_folders(sources),
        *find_unread_features(sources),
        *find_unformatted_files(),
    ]
    print("\n".join(faults))
    return bool(faults)


sys.exit(main())
