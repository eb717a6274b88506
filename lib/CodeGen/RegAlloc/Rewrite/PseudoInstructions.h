//===- PseudoInstructions.h - Lower pseudo instructions ---------*- C++ -*-===//
//
// Replaces pseudo instructions with real ones after register allocation, such
// as moves of constants to consecutive registers, extracted halves of
// registers, dumps of registers, and jumps back from a yield. Some markers for
// the allocator are removed. Results that an instruction may leave undefined,
// such as those of shuffles, get an initial value.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H

namespace llvm {
class MachineInstr;

namespace KGPU {
/// Lowers \p MI, whose registers have to be physical, if it is a pseudo
/// instruction that later passes don't handle. Some real instructions get an
/// initial value or a write mask.
void lowerPseudoInstr(MachineInstr &MI);

/// Inserts a move through a temporary register if the hardware can't execute
/// \p MI with its uniform and constant registers.
void legalizeUniformOperands(MachineInstr &MI);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_PSEUDOINSTRUCTIONS_H
