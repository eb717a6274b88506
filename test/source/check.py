#!/usr/bin/env python3
"""Finds what the compiler accepts and a reader of the sources would miss.

Usage: check.py SOURCE-FOLDER. Prints a line for each fault.
"""

import re
import sys
from pathlib import Path

ROOT = Path(sys.argv[1])
LIB = ROOT / "lib"


def find_unlisted_passes(sources):
    """A pass without a row is in no dump, and nobody can run it by its name."""
    listed = set(re.findall(r"^KGPU_PASS\((\w+)\)", (LIB / "Passes.def").read_text(), re.M))
    for path, text in sources.items():
        for match in re.finditer(r"\bclass (\w+)[^;{]*\{", text):
            body = text[match.end():].split("\n};", 1)[0]
            if re.search(r"^  static (inline )?char ID\b", body, re.M) and match[1] not in listed:
                yield f"{path}: {match[1]} has no row in lib/Passes.def"


def main():
    sources = {
        path.relative_to(ROOT): path.read_text()
        for path in sorted(LIB.rglob("*"))
        if path.suffix in (".cpp", ".h")
    }
    faults = list(find_unlisted_passes(sources))
    print("\n".join(faults))
    return bool(faults)


sys.exit(main())
