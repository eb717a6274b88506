//===- LoadedBytes.h - Bytes that loads have extended already ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H
#define KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H

namespace llvm {
class MachineFunction;
class MachineOperand;

namespace KGPU {

/// Leaves out what would make half words of bytes from memory: loads do.
bool reuseExtendedBytes(MachineFunction &MF);

/// Whether \p Use is the same for any upper half of the register.
bool readsLowByte(const MachineOperand &Use);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H
