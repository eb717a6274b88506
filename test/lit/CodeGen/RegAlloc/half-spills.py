"""If there are more half values than half registers, free full registers hold the others."""
import subprocess
import tempfile

values = range(1, 211)
lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", *(f"%{v}:halfrc = HILOADg %0, {v}, 1, 1" for v in values),
         "BAR 1", *(f"HISTOREg %0, {v}, %{v}, $hw_null0_0, $hw_null0_0, $hw_null0_0, 1, 1" for v in values), "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                            "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...", ""]))
    source.flush()
    for allocator in "kgpu-regalloc,virtregrewriter", "KGPUGlobalRegAlloc":
        output = subprocess.run(["kclc-llc", "-verify-machineinstrs", "-run-pass=" + allocator, source.name],
                                check=True, stdout=subprocess.PIPE, text=True).stdout
        assert "HFSTOREp" not in output and output.count("= CVTr") > 20, output.count("= CVTr")
