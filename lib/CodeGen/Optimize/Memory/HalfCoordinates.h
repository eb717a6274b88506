//===- HalfCoordinates.h - Texels at short coordinates ----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_MEMORY_HALFCOORDINATES_H
#define KCLC_CODEGEN_OPTIMIZE_MEMORY_HALFCOORDINATES_H

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Lets reads of writable images extend coordinates of 16 bits themselves.
bool foldHalfCoordinates(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_MEMORY_HALFCOORDINATES_H
