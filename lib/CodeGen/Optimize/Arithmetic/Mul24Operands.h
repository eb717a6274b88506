//===- Mul24Operands.h - Whether operands fit 24-bit products ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MUL24OPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MUL24OPERANDS_H

namespace llvm {
class MachineInstr;

namespace KGPU {

/// Whether \p MI defines the local IDs of a work-item, which are always small.
bool definesLocalIds(const MachineInstr &MI);

/// Whether the result of \p MI always fits into 24 bits with its sign.
bool hasMul24Result(const MachineInstr &MI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_ARITHMETIC_MUL24OPERANDS_H
