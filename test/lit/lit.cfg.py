"""Small inputs with the lines that matter checked: IR, MIR and OpenCL C files with RUN lines."""
import os

import lit.formats

config.name = "kclc"
config.test_format = lit.formats.ShTest()
config.suffixes = [".ll", ".mir", ".cl", ".asm", ".test"]
config.excludes = ["Inputs"]
config.test_source_root = os.path.dirname(__file__)
config.test_exec_root = os.path.join(lit_config.params["build"], "lit")
config.environment["PATH"] = os.pathsep.join(
    [os.path.join(lit_config.params["build"], "tools"), lit_config.params["llvm"], os.environ["PATH"]])
config.substitutions.append(("%libkclc", os.path.join(lit_config.params["build"], "..", "libkclc.so")))
