//===- LocalOperands.h - Words of local memory as operands ------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_MEMORY_LOCALOPERANDS_H
#define KCLC_CODEGEN_OPTIMIZE_MEMORY_LOCALOPERANDS_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets arithmetic of kernels read words of local memory that are the same for
/// all lanes, where the program or an option asks for it.
bool foldLocalOperands(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_MEMORY_LOCALOPERANDS_H
