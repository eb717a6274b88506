#!/usr/bin/env python3
"""diagnostics.txt -> AssemblerDiagnostics.inc: the codes, and a constant for each text, with its code."""
import json
import re
import sys

from rows import lines, once

codes, warnings, messages, names = [], [], [], set()
source, out = sys.argv[1:]
for line in lines(source):
    if code := re.match(r"(\d+) (\w+)( \| warning)?$", line):
        assert int(code[1]) == len(codes), f"the next code is {len(codes)}"
        codes.append(code[2])
        warnings += [code[2]] if code[3] else []
    else:
        message = re.match(r"  (\w+) *\| (.*)", line)
        assert message, "this is neither a code nor a text"
        name, text = message.groups()
        messages.append((once(names, name), codes[-1], text.replace("\\n", "\n")))

with open(out, "w") as f:
    f.write("#ifdef GET_DIAGNOSTIC_CODES\nenum class Diagnostic : uint8_t {\n  " + ",\n  ".join(codes) + "};\n")
    f.write(f"constexpr unsigned NumDiagnostics = {len(codes)};\n#endif\n")
    f.write("#ifdef GET_MESSAGES\n" + "".join(
        f"constexpr Message {name} = {{Diagnostic::{code},\n  {json.dumps(text)}}};\n" for name, code, text in messages))
    f.write("#endif\n#ifdef GET_DIAGNOSTICS\nstatic constexpr const char *DiagnosticNames[] = {\n  " +
            ",\n  ".join(f'"{code}"' for code in codes) + "};\n")
    f.write("static constexpr Diagnostic DefaultWarnings[] = {\n  " +
            ",\n  ".join(f"Diagnostic::{code}" for code in warnings) + "};\n#endif\n")
