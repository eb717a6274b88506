//===- LoadedBytes.h - Remove redundant extensions of bytes -----*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H
#define KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H

namespace llvm {
class MachineFunction;
class MachineOperand;

namespace KGPU {

/// Removes the extension of loaded bytes to 16 bits, which the loads do.
bool reuseExtendedBytes(MachineFunction &MF);

/// Whether the user ignores all bits of \p Use but the lowest 8.
bool readsLowByte(const MachineOperand &Use);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H
