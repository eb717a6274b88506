//===- TruthValues.h - Registers that hold 0 or 1 ---------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H

#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineFunction;
class MachineRegisterInfo;

namespace KGPU {

/// Whether \p Reg holds 0 or 1, which is the same number in every integer type.
bool isTruthValue(const MachineRegisterInfo &MRI, Register Reg);

/// Keeps truth values in the width in which comparisons write them and
/// selections read them.
bool widenTruthValues(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_TRUTHVALUES_H
