//===- LegacyYields.h - Yields for firmware that has none -------*- C++ -*-===//
//
// A kernel can let others run and go on later: it jumps to a handler that saves
// its registers. Newer hardware does so by itself at a YIELD. For the older one
// every yield is the jump, and the handler that saves goes on into the one that
// restores instead of ending the wave.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_ENCODE_LEGACYYIELDS_H
#define KCLC_CODEGEN_ENCODE_LEGACYYIELDS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class MachineFunction;

namespace KGPU {

/// Does nothing unless its option is on. No instruction changes its place.
void applyLegacyYields(ArrayRef<MachineFunction *> Functions);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_ENCODE_LEGACYYIELDS_H
