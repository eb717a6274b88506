"""250 values are live across two loops, each of which uses half of them. They don't all fit into registers,
but those of each loop do: values are spilled and reloaded between the loops, not in them."""
import re
import subprocess
import tempfile

HALF = 125
NULLS = "$hw_null0_0, $hw_null0_0, $hw_null0_0"


def loop(number, first):
    return [f"bb.{number}:", *(f"%{v}:fullrc = IADDrr %{v}, %{v - 1}, 1" for v in range(first, first + HALF)),
            f"%{300 + number}:predrc = UCMP32rr %0, %{first}, 0, 16777217", f"BRANCH %{300 + number}, %bb.{number}, 17"]


lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", *(f"%{v}:fullrc = FLOADg %0, {v}, 1, 1" for v in range(1, 2 * HALF + 1)),
         *loop(1, 1), "bb.2:", "JUMP %bb.3, 1", *loop(3, HALF + 1), "bb.4:",
         *(f"FSTOREg %0, {v}, %{v}, {NULLS}, 1, 1" for v in range(1, 2 * HALF + 1)), "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                            "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...", ""]))
    source.flush()
    output = subprocess.run(["kclc-llc", "-verify-machineinstrs",
                             "-run-pass=kgpu-loop-frequencies,kgpu-regalloc,virtregrewriter", source.name],
                            check=True, stdout=subprocess.PIPE, text=True).stdout
accesses = [len(re.findall("FLOADp|FSTOREp", block)) for block in re.split(r"\n  bb\.\d", output)[1:]]
assert accesses[1] + accesses[3] <= 4 and accesses[2] > 50, accesses
