"""120 values fit into the registers, but not into the 96 that a ray-tracing kernel may use."""
import subprocess
import tempfile

values = range(1, 121)
lines = ["bb.0:", "%0:fullrc = IMOVri 5, 1", *(f"%{v}:fullrc = ILOADg %0, {v}, 1, 1" for v in values),
         "BAR 1", *(f"ISTOREg %0, {v}, %{v}, $hw_null0_0, $hw_null0_0, $hw_null0_0, 1, 1" for v in values), "END 0"]
with tempfile.NamedTemporaryFile("w", suffix=".mir") as source:
    source.write("\n".join(["--- |", '  target triple = "kgpu"', "  @__kstr_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>",
                            "  define spir_kernel void @f() { ret void }", "  !kgpu.force.ray.tracing = !{}", "...", "---",
                            "name: f", "tracksRegLiveness: true", "body: |", *("  " + line for line in lines), "...", ""]))
    source.flush()
    for allocator in "kgpu-regalloc,virtregrewriter", "KGPUGlobalRegAlloc":
        spills = [subprocess.run(["kclc-llc", "-verify-machineinstrs", "-run-pass=" + allocator, source.name, *options],
                                 check=True, stdout=subprocess.PIPE, text=True).stdout.count("FSTOREp")
                  for options in ([], ["-newer-rules"])]
        assert not spills[0] and spills[1] > 20, spills
