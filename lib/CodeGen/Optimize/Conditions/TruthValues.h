//===- TruthValues.h - Registers that hold 0 or 1 ---------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H

#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineFunction;
class MachineInstr;
class MachineRegisterInfo;

namespace KGPU {

/// Whether \p Reg is known to contain 0 or 1, as an integer of any width.
bool isTruthValue(const MachineRegisterInfo &MRI, Register Reg);

/// Exchanges the values between which \p Select selects.
void exchangeSelected(MachineInstr &Select);

/// Replaces logical operations on Booleans in half registers with 32-bit
/// operations, if their sources are converted from full registers. Avoids
/// instructions that only invert a Boolean.
bool widenTruthValues(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H
