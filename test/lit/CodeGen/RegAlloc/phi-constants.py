"""Hundreds of blocks copy a constant to the register of a PHI: each rematerialises it. Copies of values that
aren't constant remain."""
import subprocess
import tempfile

CASES = 600
lines = ["bb.0:", "liveins: $r0_0", "%0:fullrc = COPY $r0_0", "%1:fullrc = IMOVri 7, 1",
         "%2:fullrc = ILOADg %0, 0, 1, 1", "JUMP %bb.1, 1"]
for case in range(1, CASES):
    lines += [f"bb.{case}:", f"%3:fullrc = COPY %{1 + case % 2}", f"JUMP %bb.{case + 1}, 1"]
lines += [f"bb.{CASES}:", "ISTOREg %0, 0, %3, $hw_null0_0, $hw_null0_0, $hw_null0_0, 1, 1", "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                            "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...", ""]))
    source.flush()
    output = subprocess.run(["kclc-llc", "-verify-machineinstrs", "-run-pass=kgpu-phi-constants", source.name],
                            check=True, stdout=subprocess.PIPE, text=True).stdout
assert "%1" not in output, output
assert output.count("%3:fullrc = IMOVri 7") == CASES // 2 - 1 and output.count("%3:fullrc = COPY %2") == CASES // 2
