"""When no register is left for a temporary value, the compilation ends with an error that says so."""
import subprocess
import tempfile


def rows(file):
    return [f"${file}{i}_{c}" for i in range(48) for c in range(4)]


def compile_function(passes, body):
    with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
        source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                                "name: f", "tracksRegLiveness: true", "body: |", "  bb.0:",
                                *("    " + line for line in body), "    END 0", "...", ""]))
        source.flush()
        return subprocess.run(["kclc-llc", "-run-pass=" + passes, source.name],
                              stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)


def check(*arguments):
    result = compile_function(*arguments)
    assert result.returncode == 1 and "run out of registers" in result.stdout, result.stdout[-2000:]


# All 16-bit temporary values share one half register.
halves = [f"{r} = HIMOVri 1, 1" for r in rows("hr")]
use = ["$hw_treg16_0 = HIMOVri 5000, 1", "$hr0_0 = HIADDrr $hr0_0, $hw_treg16_0, 1"]
assert compile_function("kgpu-pre-emit", halves[:-1] + use).returncode == 0
check("kgpu-pre-emit", halves + use)
