#!/usr/bin/env python3
"""features.txt -> FeatureNames.inc: the enumerators of features, values and workarounds. It doesn't depend on chips.txt."""
import sys
from feature_rows import Features

catalogue, out = sys.argv[1:]
facts = Features(catalogue).facts
with open(out, "w") as f:
    f.write("#ifdef KCLC_FEATURE_IDENTIFIERS\n")
    for enumeration, kind in ("E_KGPU_BOOLEAN_FEATURE_ID", "F"), ("E_KGPU_VALUE_ID", "V"):
        f.write(f"enum {enumeration} : unsigned {{\n")
        f.writelines(f"  {name} = {number}, // {meaning}\n" for number, name, _, meaning in facts[kind])
        f.write("};\n")
    f.write("#endif\n#ifdef KCLC_WORKAROUND\n")
    f.writelines(f"KCLC_WORKAROUND({number}, {name}) // {meaning}\n" for number, name, _, meaning in facts["W"])
    f.write("#endif\n")
