"""Parses features.txt. The head of that file explains the notation."""
import re
from rows import once, rows

SIZES = {"F": 222, "V": 114, "W": 91}


def split_class(name):
    """'Mk6.2' -> 'Mk6', 2"""
    assert re.fullmatch(r"\w+\.[1-9]\d*", name), f"{name} is no class such as Mk6.2"
    generation, number = name.split(".")
    return generation, int(number)


class Features:
    """facts: kind -> rows as (number, name, generation -> character or values, meaning); late: generation -> number of its
    first late class"""

    def __init__(self, path):
        self.late, self.facts = {}, {kind: [] for kind in SIZES}
        taken, is_read = set(), True
        for row in rows(path):
            if row[0] == "%late":
                self.late = dict(map(split_class, row[1:]))
                continue
            if row[0] == "%unread":
                is_read = False
                continue
            kind, number = row[0].split()
            name, *cells, meaning = row[1:]
            if kind == "V":
                cells = [list(map(int, cell.split("/"))) for cell in cells]
            else:
                (cells,) = cells
                assert set(cells) <= set("+-el"), f"'{cells}' should be one of + - e l for each generation"
            assert len(cells) == len(self.late), f"there are {len(self.late)} generations, not {len(cells)}"
            assert int(number) < SIZES[kind], f"the record ends with number {SIZES[kind] - 1}"
            once(taken, row[0])
            once(taken, name)
            if is_read:
                self.facts[kind].append((int(number), name, dict(zip(self.late, cells)), meaning))
