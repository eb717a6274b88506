//===- PseudoInstructions.h - Lower pseudo instructions ---------*- C++ -*-===//
//
// Replaces pseudo instructions with real ones after register allocation, such
// as moves of constants to consecutive registers, extracted halves of
// registers, dumps of registers, and jumps back from a yield. Markers that only
// the allocator needed are removed. Results that an instruction may leave
// undefined, such as those of shuffles, get an initial value.
//
//===----------------------------------------------------------------------===//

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
