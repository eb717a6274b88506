"""A block of thousands of instructions is split, and merged again without a change. The program's own blocks
aren't merged."""
import subprocess

CODE = "\n".join(["define i32 @f(i32 %v0) {", *(f"  %v{n + 1} = add i32 %v{n}, {n}" for n in range(5000)),
                  "  br label %next", "next:", "  ret i32 %v5000", "}", ""])


def count_blocks(*passes):
    result = subprocess.run(["kclc-opt", "-run=" + ",".join(passes)], input=CODE, check=True, stdout=subprocess.PIPE,
                            text=True).stdout
    return 1 + result.count("br label")


assert count_blocks("kgpu-split-long-blocks") == 4
assert count_blocks("kgpu-split-long-blocks", "kgpu-merge-split-blocks") == 2
