"""Parses the tables. Errors in a row stop the build with a message that contains the file and line.

Lines that start with '#' are comments. In most tables, ' | ' separates the columns."""
import sys
import traceback

place = None  # file, line number and text of the current line


def lines(path):
    """Yields the lines that are neither empty nor comments. Errors before the next line are reported for the current one."""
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
    """Adds a name that has to be unique to the set of known ones."""
    assert name not in names, f"{name} is already defined"
    names.add(name)
    return name


def report(kind, error, trace):
    if not place:
        return sys.__excepthook__(kind, error, trace)
    text = f"{error} is unknown" if kind is KeyError else error
    check = traceback.extract_tb(trace)[-1]
    print(f"{place[0]}: {text}\n  {place[1]}\n(reported by {check.filename}:{check.lineno})", file=sys.stderr)


sys.excepthook = report
