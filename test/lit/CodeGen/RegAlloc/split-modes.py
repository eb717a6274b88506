"""250 values are live across a loop with two exits that modifies half of them. The option for live range splitting
determines where the modified ones are stored to their stack slots."""
import re
import subprocess
import tempfile

HALF = 125
NULLS = "$hw_null0_0, $hw_null0_0, $hw_null0_0"
STORES = [*(f"FSTOREg %0, {v}, %{v}, {NULLS}, 1, 1" for v in range(1, 2 * HALF + 1)), "END 0"]


def count_accesses(mode, is_shared):
    """Accesses of private memory in each block. A shared exit block has another predecessor outside of the loop."""
    lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", *(f"%{v}:fullrc = FLOADg %0, {v}, 1, 1" for v in range(1, 2 * HALF + 1)),
             *(["%400:predrc = UCMP32ri %0, 3, 0, 16777217", "BRANCH %400, %bb.6, 17"] if is_shared else []),
             "bb.1:", *(f"%{v}:fullrc = IADDrr %{v}, %{v - 1}, 1" for v in range(1, HALF + 1)),
             "%401:predrc = UCMP32rr %0, %1, 0, 16777217", "BRANCH %401, %bb.6, 17",
             "bb.2:", "%402:predrc = UCMP32rr %0, %2, 0, 16777217", "BRANCH %402, %bb.1, 17",
             "bb.3:", "JUMP %bb.4, 1", "bb.4:", *(f"%{v}:fullrc = IADDrr %{v}, %{v - 1}, 1" for v in range(HALF + 1, 2 * HALF + 1)),
             "%403:predrc = UCMP32rr %0, %200, 0, 16777217", "BRANCH %403, %bb.4, 17",
             "bb.5:", *STORES, "bb.6:", *STORES]
    with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
        source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                                "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...",
                                ""]))
        source.flush()
        output = subprocess.run(["kclc-llc", "-verify-machineinstrs", "-kgpu-split-spill-mode=" + mode,
                                 "-run-pass=kgpu-loop-frequencies,kgpu-regalloc,virtregrewriter", source.name],
                                check=True, stdout=subprocess.PIPE, text=True).stdout
    return [len(re.findall("FLOADp|FSTOREp", block)) for block in re.split(r"\n  bb\.\d", output)[1:]]


# Stores after the loop on both exits, or once in the loop.
assert count_accesses("default", False)[1] == count_accesses("speed", False)[1] == 0
assert count_accesses("size", False)[1] > 50
# A block that has another predecessor can't contain the stores.
assert count_accesses("speed", True)[1] < 0.6 * count_accesses("default", True)[1]
