//===- Computation.h - What can be computed elsewhere -----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_PRESSURE_EVACUATION_COMPUTATION_H
#define KCLC_CODEGEN_PRESSURE_EVACUATION_COMPUTATION_H

#include "llvm/CodeGen/Register.h"

namespace llvm {
class MachineInstr;
class MachineRegisterInfo;

namespace KGPU {

/// Whether \p Reg is a virtual one of those that evacuation is about.
bool isGeneralRegister(const MachineRegisterInfo &MRI, Register Reg);

/// The instruction that gives \p Reg, if it only computes this one value from
/// others.
MachineInstr *findComputation(const MachineRegisterInfo &MRI, Register Reg);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_EVACUATION_COMPUTATION_H
