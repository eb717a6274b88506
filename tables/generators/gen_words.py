#!/usr/bin/env python3
"""words.txt -> AssemblerWords.inc: an enumeration with its texts for each list, and the sorted keywords."""
import re
import sys

from rows import once, rows


def enumerator(word):
    """neg_infinity -> NegInfinity"""
    return "".join(part[0].upper() + part[1:] for part in word.split("_"))


lists, keywords, known = [], [], set()
source, out = sys.argv[1:]
for name, *cells in rows(source):
    if name == "keywords":
        kind, words = cells
        keywords += [(once(known, word.lower()), number, kind) for word, number in (pair.split("=") for pair in words.split())]
    else:
        (words,) = cells
        lists.append((name, [(word + "=" + word).split("=")[:2] for word in words.split()]))

with open(out, "w") as f:
    f.write("#ifdef GET_WORD_ENUMS\n")
    for name, words in lists:
        f.write(f"enum class {name} : uint8_t {{\n  " + ", ".join(enumerator(word) for word, _ in words) + "};\n")
    kinds = dict.fromkeys(kind for _, _, kind in keywords)
    f.write("enum class KeywordKind : uint8_t {\n  " + ", ".join(kinds) + "};\n#endif\n")
    f.write("#ifdef GET_WORDS\n")
    for name, words in lists:
        f.write(f"constexpr StringLiteral {name}Words[] = {{\n  " + ", ".join(f'"{text}"' for _, text in words) + "};\n")
    f.write("constexpr KeywordAttrs Keywords[] = {\n  " + ",\n  ".join(
        f'{{"{word}", KeywordKind::{kind}, {number}}}' for word, number, kind in
        sorted(keywords)) + "};\n#endif\n")
