//===- RedundantMoves.h - Moves of values that are there already ----------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Removes the moves of \p MF that write into a register what it holds, for
/// instance the same constant twice. Physical registers only.
void removeRedundantMoves(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H
