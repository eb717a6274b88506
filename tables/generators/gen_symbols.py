#!/usr/bin/env python3
"""symbols.txt -> Symbols.inc: names of the categories, and the registers of their symbols."""
import sys
from rows import once, rows

FILES = {"constant": "Constant", "general": "General", "uniform": "Uniform"}
PLACES = {"start": "AtStart", "early": "Early", "preamble": "FromPreamble", "nowhere": "Nowhere"}

source, out = sys.argv[1:]
kinds, numbers = {}, set()
for number, name, registers, *places in rows(source):
    kinds[int(once(numbers, number))] = name, registers.split(), " ".join(places).split()

with open(out, "w") as f:
    f.write("#ifdef KCLC_SYMBOL_CATEGORIES\n")
    f.writelines(f"{name} = {number},\n" for number, (name, _, _) in kinds.items() if name != "-")
    f.write("#endif\n#ifdef KCLC_SYMBOL_KINDS\n")
    for number in range(max(kinds) + 1):
        _, registers, places = kinds.get(number, ("", [], []))
        file = FILES[registers[-1]] if registers else "None"
        places = " | ".join(PLACES[p] for p in places) or "0"
        f.write(f"{{SymbolKind::{file}, {str('full' in registers).lower()}, {places}}}, // {number}\n")
    f.write("#endif\n")
