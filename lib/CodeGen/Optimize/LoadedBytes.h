//===- LoadedBytes.h - Bytes that loads have extended already ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H
#define KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Leaves out what would make half words of bytes from memory: loads do.
bool reuseExtendedBytes(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_LOADEDBYTES_H
