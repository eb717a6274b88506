"""Runs the RUN lines of IR, MIR, OpenCL C, assembly and text files in this folder."""
import os
import shlex

import lit.formats
import lit.TestRunner

config.name = "kclc"
config.test_format = lit.formats.ShTest()
config.suffixes = [".ll", ".mir", ".cl", ".asm", ".test"]
config.excludes = ["Inputs"]
config.test_source_root = os.path.dirname(__file__)
config.test_exec_root = os.path.join(lit_config.params["build"], "lit")
config.environment["PATH"] = os.pathsep.join(
    [os.path.join(lit_config.params["build"], "tools"), lit_config.params["llvm"], os.environ["PATH"]])
config.substitutions.append(("%libkclc", os.path.join(lit_config.params["build"], "..", "libkclc.so")))


def quote_paths(get_substitutions):
    """Quotes paths in substitutions, since they may contain spaces."""
    return lambda *arguments, **options: [
        (name, shlex.quote(value) if os.path.isabs(value) else value)
        for name, value in get_substitutions(*arguments, **options)]


lit.TestRunner.getDefaultSubstitutions = quote_paths(lit.TestRunner.getDefaultSubstitutions)
