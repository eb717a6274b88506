//===- PseudoInstructions.h - Lower pseudo instructions ---------*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Replaces \p MI, whose registers have to be physical, with real instructions,
/// or removes it if only the allocator needed it. Some real instructions get an
/// initial value or a write mask.
void lowerPseudoInstr(MachineInstr &MI);

/// Inserts moves through a temporary register if \p MI reads several uniform or
/// constant registers, or defines a uniform register from others: the ALU can
/// do neither.
void legalizeUniformOperands(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H
