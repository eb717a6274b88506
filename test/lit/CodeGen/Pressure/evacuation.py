"""Instructions that move across a region of high register pressure, depending on the options of the pass. The functions
compute some values, load 50 others that are live at the same time, and use the first ones after that region."""
import re
import subprocess
import tempfile

NULLS = "$hw_null0_0, $hw_null0_0, $hw_null0_0"
CROWD = [f"%{v}:fullrc = FLOADg %0, {v}, 1, 1" for v in range(100, 150)] + \
    [f"FSTOREg %0, {v}, %{v}, {NULLS}, 1, 1" for v in range(100, 150)]
START = ["%0:fullrc, %1:fullrc = IFAKEMOV2ri 2147483648, 0, 0"]


def store(value):
    return f"FSTOREg %0, 1, %{value}, {NULLS}, 1, 1"


def is_behind(opcode, blocks, options, chip="0x44021400"):
    """Whether the operation is below the last load of the region."""
    lines = [line for number, block in enumerate(blocks) for line in [f"bb.{number}:", *block]]
    with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
        source.write("\n".join(["--- |", '  target triple = "kgpu"', "  define void @f() { ret void }", "...", "---",
                                "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...",
                                ""]))
        source.flush()
        text = subprocess.run(["kclc-llc", "-verify-machineinstrs", "-run-pass=kgpu-evacuation", "-live-range-evac=1",
                               "--chip=" + chip, *options.split(), source.name],
                              check=True, stdout=subprocess.PIPE, text=True).stdout
    return text.rindex(opcode) > text.rindex("FLOADg %0, 149")


# Instructions for other units than the ALU only move below the region if an option allows it.
function = [START + ["%2:fullrc = FRCPr %0, 1", *CROWD, store(2), "END 1"]]
assert not is_behind("FRCPr", function, "")
assert is_behind("FRCPr", function, "-no-efu-motion=0")
pixel = [START + ["%2:fullrc = BARYi 3, %0, %1, 1", *CROWD, store(2), store(1), "END 1"]]
assert not is_behind("BARYi", pixel, "")
assert is_behind("BARYi", pixel, "-no-bary-code-motion=0")
assert not is_behind("BARYi", pixel, "-no-bary-code-motion=0", "0x06010000")

# A read of a register can't move below the next write to it.
function = [START + ["%2:fullrc = CREATE_REGi 0, 1983, 1", "%3:fullrc = READ_REG %2, 1985, 1",
                     "WRITE_REG %2, %0, 1985, 13, 1", *CROWD, store(3), "%4:fullrc = READ_REG %2, 1985, 1", store(4),
                     "END 1"]]
assert not is_behind("%3:fullrc = READ_REG", function, "")

# Sinks into a loop if that hardly makes it longer.
END = ["%3:predrc = ICMP32rr %0, %1, 0, 16777217"]
function = [START + ["%2:fullrc = FMULrr %0, %1, 1", *CROWD],
            [store(2), store(1), *END, "BRANCH %3, %bb.1, 17"], ["END 1"]]
assert not is_behind("FMULrr", function, "")
assert not is_behind("FMULrr", function, "-anti-licm-ratio=0.1")
assert is_behind("FMULrr", function, "-anti-licm-ratio=0.5")

# Sinks out of a loop.
function = [START, ["%2:fullrc = FMULrr %0, %1, 1", *CROWD, *END, "BRANCH %3, %bb.1, 17"], [store(2), store(1), "END 1"]]
assert is_behind("FMULrr", function, "")
assert not is_behind("FMULrr", function, "-no-cross-loop-code-motion")

# Hoists above the region if the result needs fewer registers there than the operands.
UPWARD = "-downward-code-motion-only=0 -upward-code-motion-only "
LOADS = [f"%{v}:fullrc = FLOADg %0, {v}, 1, 1" for v in range(2, 6)]


def upward(*readers):
    results = [int(re.match("%([0-9]+)", reader)[1]) for reader in readers]
    return [START + LOADS + CROWD + list(readers) + [store(v) for v in [*results, 1]] + ["END 1"]]


# Two instructions that are only profitable together.
function = upward("%6:fullrc = FADDrr %2, %1, 1", "%7:fullrc = FMULrr %6, %3, 1")
function[0].remove(store(6))
assert not is_behind("FMULrr", function, UPWARD)
assert is_behind("FMULrr", function, UPWARD + "-clusterize=Greedy")
# A profitable instruction, and related ones that aren't.
function = upward("%6:fullrc = FMAD32rrr %2, %3, %1, 1", "%7:fullrc = FMULrr %1, %1, 1",
                  "%8:fullrc = FMAXrr %1, %1, 1")
assert not is_behind("FMAD32rrr", function, UPWARD) and is_behind("FMULrr", function, UPWARD)
assert is_behind("FMAD32rrr", function, UPWARD + "-cluster-prune=RPSavingOnly")
assert not is_behind("FMULrr", function, UPWARD + "-global-code-motion=GreedyNoCostBenefit")
# Two instructions that are profitable independently.
function = upward("%6:fullrc = FMULrr %2, %3, 1", "%7:fullrc = FMAXrr %4, %5, 1")
assert not is_behind("FMAXrr", function, UPWARD)
assert not is_behind("FMULrr", function, UPWARD + "-cluster-count=1")
assert is_behind("FMAXrr", function, UPWARD + "-cluster-count=1")

# Never hoists above a PHI at the start of the region.
function = [START + LOADS + CROWD[:50] + ["%7:predrc = ICMP32rr %0, %1, 0, 16777217", "BRANCH %7, %bb.2, 17"],
            ["%8:fullrc = FADDrr %1, %1, 1", "BRANCH %7, %bb.3, 17"],
            ["%9:fullrc = PHI %1, %bb.0, %8, %bb.1", *CROWD[50:], "%6:fullrc = FMULrr %2, %3, 1", store(6), store(9),
             "END 1"], ["END 1"]]
assert is_behind("FMULrr", function, UPWARD)
