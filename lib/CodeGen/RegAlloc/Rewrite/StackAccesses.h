//===- StackAccesses.h - Cluster spill code ---------------------*- C++ -*-===//
//
// Moves loads from the stack next to each other, and likewise stores, so that
// later passes can merge them to accesses of several registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_STACKACCESSES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_STACKACCESSES_H

namespace llvm {
class MachineBasicBlock;

namespace KGPU {
/// Moves loads from stack slots next to each other, and likewise stores, if
/// nothing in between prevents that. Later passes can then merge them. All
/// registers have to be physical.
void clusterStackAccesses(MachineBasicBlock &MBB);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_STACKACCESSES_H
