//===- RedundantMoves.h - Moves of values that are there already ----------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H

namespace llvm {
class MachineBasicBlock;

namespace KGPU {
/// Removes the moves of \p MBB that write into a register what it holds, for
/// instance the same constant twice, and lets arithmetic read what others copy.
/// Physical registers only.
void removeRedundantMoves(MachineBasicBlock &MBB, bool SinglePool);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H
