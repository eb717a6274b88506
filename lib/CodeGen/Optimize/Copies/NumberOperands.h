//===- NumberOperands.h - Numbers in the instructions that read them ------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_COPIES_NUMBEROPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_COPIES_NUMBEROPERANDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets arithmetic have small numbers among its operands instead of registers
/// that hold them.
bool foldNumberOperands(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_COPIES_NUMBEROPERANDS_H
