//===- MemoryOffsets.h - Constants added to addresses -----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_OPTIMIZE_MEMORYOFFSETS_H
#define KCLC_CODEGEN_OPTIMIZE_MEMORYOFFSETS_H

namespace llvm {
class MachineFunction;
namespace KGPU {
/// Lets loads and stores add a constant to their address themselves.
bool foldMemoryOffsets(MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_MEMORYOFFSETS_H
