//===- Workarounds.h - Work around hardware errata --------------*- C++ -*-===//
//
// Some chips fail on certain instruction sequences, even if all latencies are
// respected. Each workaround looks for one of these sequences in the final
// code, if the chip has the erratum.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H

#include "llvm/CodeGen/MachineFunction.h"

namespace llvm {
namespace KGPU {

/// Applies all workarounds that keep the blocks as they are.
void applyWorkarounds(MachineFunction &MF);

/// Adds a texture instruction before the main code if the program's first one
/// comes after the first alias, and not in the same 16 instructions. Needs the
/// final number of instructions.
void performMk5pErrata140WA(MachineFunction &MF);

/// Inserts NOPs so that some instructions of pixel shaders aren't at certain
/// offsets in the code. \p Functions are in their final order, and have their
/// final size otherwise.
void performPixelNopWAs(ArrayRef<MachineFunction *> Functions);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H
