#!/usr/bin/env python3
"""modifiers.txt -> AssemblerModifiers.inc: the slots, and the sorted words with their meaning for each kind of instruction."""
import re
import sys

from rows import rows


def multiply(word):
    """ "{a,b}x" -> ax, bx; "{0..2}" -> 0, 1, 2"""
    if not (braces := re.search(r"\{([^}]*)\}", word)):
        return [word]
    if count := re.fullmatch(r"(\d+)\.\.(\d+)", braces[1]):
        choices = [str(number) for number in range(int(count[1]), int(count[2]) + 1)]
    else:
        choices = braces[1].split(",")
    return [new for choice in choices for new in multiply(word[:braces.start()] + choice + word[braces.end():])]


kinds, slots, table, uses = [], {}, [], {}
source, out = sys.argv[1:]
for cells in rows(source):
    if header := re.match(r"\[(\w+) (\w+)\]", cells[0]):
        kinds.append(header[1])
        record = header[2]
        continue
    slot, words, fields, attribute, refusal, repetition = (cells + ["-"] * 4)[:6]
    slots[slot] = None
    places = [f"{record}::{part}" for part in fields.split("~")] if fields != "-" else []
    places = ", ".join((places + ["BitField{0, 0}"] * 3)[:3])
    texts = ["" if text == "-" else text for text in (refusal, repetition)]
    table.append(f'{{Slot::{slot}, Attr::{"None" if attribute == "-" else attribute}, "{texts[0]}", "{texts[1]}", '
                 f"{{{places}}}}}")
    words = [new for word in words.split() for new in multiply(word)]
    for number, word in enumerate(words):
        word, _, given = word.partition("=")
        assert kinds[-1] not in uses.setdefault(word, {}), f"{word} is already defined"
        uses[word][kinds[-1]] = len(table), int(given or number + (len(words) == 1))

# The word of a modifier with a number is the text before the number.
with open(out, "w") as f:
    f.write("#ifdef GET_MODIFIER_ENUMS\n")
    f.write("enum class ModifierKind : uint8_t {\n  " + ", ".join(kinds) + "};\n")
    f.write("enum class Slot : uint8_t {\n  " + ", ".join(slots) + ", NumSlots};\n#endif\n")
    f.write("#ifdef GET_MODIFIERS\nconstexpr ModifierAttrs ModifierRows[] = {\n  " + ",\n  ".join(table) + "};\n")
    f.write("constexpr ModifierWord ModifierWords[] = {\n  " + ",\n  ".join(
        f'{{"{word}", {{' + ", ".join("{%d, %d}" % uses[word].get(kind, (0, 0)) for kind in kinds) + "}}"
        for word in sorted(uses)) + "};\n#endif\n")
