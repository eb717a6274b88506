//===- PseudoInstructions.h - What has no word of its own -------*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Replaces \p MI, whose registers are physical, by real instructions. Drops it
/// when it only told the allocator something. Everything else stays, with its
/// operands in the form that the encoder wants.
void lowerPseudoInstr(MachineInstr &MI);

/// ALU instructions read one uniform or constant register at most, and cannot
/// write a uniform register from others. Puts a temporary register in between.
void legalizeUniformOperands(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H
