//===- RedundantMoves.h - Remove redundant moves ----------------*- C++ -*-===//
//
// Removes moves to registers that already contain the value. Only looks for the
// earlier move in the same block:
//
//   mov r0.x, r1.x                mov r0.x, r1.x
//   ...                     =>    ...
//   mov r1.x, r0.x
//
//===----------------------------------------------------------------------===//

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
