"""Relative addressing of 200 registers, of which there are only 192: both allocators report an error,
and the function remains valid."""
import subprocess
import tempfile

COUNT = 200
values = range(2, 2 + COUNT)
hints = [f"    - {{ register: '%{v}', kind: RegMustVec, values: [ {v - 2 << 8 | COUNT + 1 - v} ] }}" for v in values]
lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", "%1:halfrc = HILOADg %0, 0, 1, 1",
         *(f"%{v}:fullrc = ILOADg %0, {4 * v}, 1, 1" for v in values), "$hw_a0_0 = IMOVAr %1, 1",
         f"%{COUNT + 2}:fullrc = IMOVra %2, $hw_a0_0, 0, {COUNT << 37 | 1}",
         *(f"EXTENDREGUSE4 %{v}, %{v + 1}, %{v + 2}, %{v + 3}, 1" for v in values[::4]),
         f"ISTOREg %0, 0, %{COUNT + 2}, $hw_null0_0, $hw_null0_0, $hw_null0_0, 1, 1", "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---", "name: f",
                            "tracksRegLiveness: true", "machineFunctionInfo:", "  registerHints:", *hints, "body: |",
                            *("  " + line for line in lines), "...", ""]))
    source.flush()
    for allocator in "kgpu-regalloc,virtregrewriter", "KGPUGlobalRegAlloc":
        result = subprocess.run(["kclc-llc", "-verify-machineinstrs", "-run-pass=" + allocator, source.name],
                                stderr=subprocess.PIPE, text=True)
        assert result.returncode and result.stderr == "kclc-llc: error: run out of registers\n", result
