//===- Mul24Operands.h - Factors for products of 24 bits --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MUL24OPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MUL24OPERANDS_H

namespace llvm {
class MachineInstr;

namespace KGPU {

/// Whether \p MI tells where a work-item is in its group. That is a small
/// number.
bool givesLocalId(const MachineInstr &MI);

/// Whether \p MI computes a signed number of 24 bits.
bool hasShortResult(const MachineInstr &MI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MUL24OPERANDS_H
