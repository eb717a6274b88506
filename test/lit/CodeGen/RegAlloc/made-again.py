"""Values that are rematerialised from constants where registers run out, each step in the register of the result."""
import subprocess
import tempfile

NULLS = "$hw_null0_0, $hw_null0_0, $hw_null0_0"
values = range(10, 50)
lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", "%1:fullrc = IADDri $xc82_0, 7, 1",
         # Coalesced with its source.
         "%2:fullrc = COPY %1", "%3:fullrc = ISHLri %2, 3, 1",
         # The sum doesn't fit into the half register of the comparison.
         "%4:ugprc = IADDri $xc82_0, 200, 1", "%5:halfrc = ICMP32ri %4, 5, 2, 8388609",
         *(f"%{v}:fullrc = FLOADg %0, {v}, 1, 1" for v in values),
         *(f"%{v + 50}:halfrc = HILOADg %0, {v}, 1, 1" for v in values), "BAR 1",
         *(f"FSTOREg %0, {v}, %{v}, {NULLS}, 1, 1" for v in values),
         *(f"HISTOREg %0, {v}, %{v + 50}, {NULLS}, 1, 1" for v in values),
         f"FSTOREg %0, 1, %3, {NULLS}, 1, 1", f"HISTOREg %0, 2, %5, {NULLS}, 1, 1", "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                            "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...", ""]))
    source.flush()
    output = subprocess.run(["kclc-llc", "-verify-machineinstrs", "-gra-stress-test", "-run-pass=KGPUGlobalRegAlloc",
                             source.name], check=True, stdout=subprocess.PIPE, text=True).stdout
behind = output.split("BAR 1")[1]
assert behind.count("IADDri $xc82_0, 7,") == behind.count("ISHLri") == 1, behind
