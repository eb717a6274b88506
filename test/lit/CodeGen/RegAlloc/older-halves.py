"""A spilled half value is redefined as a part of a full register: it may only be in that register from then on."""
import subprocess
import tempfile

NULLS = "$hw_null0_0, $hw_null0_0, $hw_null0_0"
values = range(10, 60)
lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", "%2:halfrc = HILOADg %0, 7, 1, 1", "JUMP %bb.1, 1",
         # The half value has to be spilled.
         "bb.1:", *(f"%{v}:fullrc = FLOADg %0, {v}, 1, 1" for v in values), "BAR 1",
         *(f"FSTOREg %0, {v}, %{v}, {NULLS}, 1, 1" for _ in range(6) for v in values), "JUMP %bb.2, 1",
         "bb.2:", "%1:fullrc = FLOADg %0, 1, 1, 1", f"HISTOREg %0, 2, %2, {NULLS}, 1, 1",
         "%2:halfrc = EXTRACT_HALFREG %1, 0, 1", f"HISTOREg %0, 3, %2, {NULLS}, 1, 1",
         f"FSTOREg %0, 4, %1, {NULLS}, 1, 1", "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                            "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...", ""]))
    source.flush()
    output = subprocess.run(["kclc-llc", "-single-pool", "-verify-machineinstrs", "-gra-stress-test",
                             "-run-pass=KGPUGlobalRegAlloc", source.name],
                            check=True, stdout=subprocess.PIPE, text=True).stdout
last = output.split("bb.2:")[1]
assert "$r0_1 = FLOADg" in last and "HFLOADp" in last, last
# Halves 2 and 3 share the storage of r0_1.
assert "$hr0_2 = HFLOADp" not in last and "$hr0_3 = HFLOADp" not in last, last
