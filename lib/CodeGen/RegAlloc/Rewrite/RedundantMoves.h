//===- RedundantMoves.h - Remove redundant moves ----------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H

namespace llvm {
class MachineFunction;

namespace KGPU {
/// Removes moves of \p MF to registers that already hold the value, such as a
/// second move of the same constant. All registers have to be physical.
void removeRedundantMoves(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_REDUNDANTMOVES_H
