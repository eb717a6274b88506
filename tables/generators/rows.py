"""Reading the catalogues: comment lines start with '#', cells are divided by ' | '."""


def rows(path):
    with open(path) as file:
        for line in file:
            line = line.rstrip("\n")
            if line and not line.startswith("#"):
                yield [cell.strip() for cell in line.split(" | ")]
