//===- LegacyYields.h - Emulate yields on older firmware --------*- C++ -*-===//
//
// At a YIELD, the hardware can preempt a kernel: handlers save its registers
// and restore them later. Older firmware doesn't support that. There, every
// yield is a jump to the save handler, which falls through to the restore
// handler instead of ending the wave.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_LEGACYYIELDS_H
#define KCLC_CODEGEN_ENCODE_LEGACYYIELDS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Does nothing by default: see enable-mk3-yield-hlm-hack. Instructions keep
/// their addresses.
void applyLegacyYields(ArrayRef<MachineFunction *> Functions);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_LEGACYYIELDS_H
