"""Reading the catalogues. A row that can't be read ends the build with its place, and with what is wrong with it.

Lines that start with '#' are comments. Most catalogues divide the cells of a row by ' | '."""
import sys
import traceback

place = None  # of the line that is being read


def lines(path):
    """The lines that are neither empty nor comments. Whatever fails before the next one counts as a fault of this one."""
    global place
    with open(path, encoding="utf-8") as file:
        for number, line in enumerate(file, 1):
            line = line.rstrip("\n")
            if line and not line.startswith("#"):
                place = f"{path}:{number}", line
                yield line
    place = None


def rows(path):
    for line in lines(path):
        yield [cell.strip() for cell in line.split(" | ")]


def once(names, name):
    """Adds to a set what may stand only once."""
    assert name not in names, f"{name} stands further up, too"
    names.add(name)
    return name


def report(kind, error, trace):
    if not place:
        return sys.__excepthook__(kind, error, trace)
    text = f"{error} is unknown" if kind is KeyError else error
    reader = traceback.extract_tb(trace)[-1]
    print(f"{place[0]}: {text}\n  {place[1]}\n(says line {reader.lineno} of {reader.filename})", file=sys.stderr)


sys.excepthook = report
