//===- MemoryForms.h - Opcodes of loads and stores by address space -------===//
//
// Each load and store of a type has an opcode for every address space.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SELECT_MEMORY_MEMORYFORMS_H
#define KCLC_CODEGEN_SELECT_MEMORY_MEMORYFORMS_H

#include "CodeGen/Select/KGPUFastISel.h"

namespace llvm {

struct MemoryForms {
  unsigned Private, Local, LocalWave, Generic[2], Global[2], Thr[2];

  /// Returns the opcode for \p AM. Arrays have the opcodes for 32-bit and for
  /// 64-bit addresses.
  unsigned get(const KGPUAddressMode &AM, bool Is64Bit,
               MemoryAccess Access) const {
    if (AM.BaseType == KGPUAddressMode::FrameIndexBase ||
        AM.AddressSpace == PRIVATE_ADDR_SPACE || AM.Base == KGPU::HW_SP)
      return Private;
    if (AM.AddressSpace == GENERIC_ADDR_SPACE)
      return Generic[Is64Bit];
    if (AM.AddressSpace == LOCAL_ADDR_SPACE)
      return Access == MemoryAccess::Wave ? LocalWave : Local;
    return Access == MemoryAccess::AllDevices ? Thr[Is64Bit] : Global[Is64Bit];
  }
};

#define KGPU_MEMORY_FORMS(OP)                                                  \
  MemoryForms {                                                                \
    KGPU::OP##p, KGPU::OP##l, KGPU::OP##lw, {KGPU::OP##gen, KGPU::OP##gen64},  \
        {KGPU::OP##g, KGPU::OP##g64}, {                                        \
      KGPU::OP##THRg, KGPU::OP##THRg64                                         \
    }                                                                          \
  }

} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_MEMORY_MEMORYFORMS_H
