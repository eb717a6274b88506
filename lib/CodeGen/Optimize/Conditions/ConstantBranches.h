//===- ConstantBranches.h - Branches on constant buffers --------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_CONSTANTBRANCHES_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_CONSTANTBRANCHES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets the hardware evaluate conditions that depend on one number of a
/// constant buffer before the program starts, where the driver asks for it.
bool foldConstantBranches(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_CONSTANTBRANCHES_H
