//===- TruthValues.h - Registers that hold 0 or 1 ---------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H

#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineFunction;
class MachineRegisterInfo;

namespace KGPU {

/// Whether \p Reg holds 0 or 1, in any integer type and width.
bool isTruthValue(const MachineRegisterInfo &MRI, Register Reg);

/// Computes Boolean logic in full registers if comparisons and selects use
/// these, too, so that no conversions are needed.
bool widenTruthValues(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H
