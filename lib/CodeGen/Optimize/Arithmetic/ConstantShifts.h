//===- ConstantShifts.h - Shifts of shifted values --------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_CONSTANTSHIFTS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_CONSTANTSHIFTS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Shifts a value once where it is shifted twice by constants.
bool joinConstantShifts(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_CONSTANTSHIFTS_H
