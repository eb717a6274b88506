//===- StackAccesses.h - Spill code side by side ----------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_STACKACCESSES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_STACKACCESSES_H

namespace llvm {
class MachineBasicBlock;

namespace KGPU {
/// Moves loads from stack slots, and stores to them, next to their like where
/// nothing in between cares, so that they can become one access. Physical
/// registers only.
void clusterStackAccesses(MachineBasicBlock &MBB);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_STACKACCESSES_H
