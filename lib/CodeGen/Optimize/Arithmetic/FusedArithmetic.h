//===- FusedArithmetic.h - Two operations in one instruction ----*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_FUSEDARITHMETIC_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_FUSEDARITHMETIC_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Joins additions with the products, sums and masks that only they read. Runs
/// when instructions read constant registers, not copies of them: fewer sources
/// of instructions with three can do that.
bool fuseArithmetic(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_FUSEDARITHMETIC_H
