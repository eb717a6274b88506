//===- Workarounds.h - Work around hardware errata --------------*- C++ -*-===//
//
// Some chips fail on certain instruction sequences, even if all latencies are
// respected. These functions search the code for such sequences, and insert a
// NOP, a sync flag or another instruction. Most workarounds have their own
// function, which only runs for chips that need it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H

#include "llvm/CodeGen/MachineFunction.h"

namespace llvm {
namespace KGPU {

/// Applies the workarounds of this file except for the following two, which
/// depend on the positions of instructions in the final code.
void applyWorkarounds(MachineFunction &MF);

/// If the first alias comes before the first texture instruction, in another
/// group of 16 instructions, inserts a texture instruction after the preamble.
/// It is jumped over: the hardware only has to fetch it.
void performMk5pErrata140WA(MachineFunction &MF);

/// Inserts NOPs before some instructions of pixel shaders that would be at
/// certain offsets in the code. \p Functions have to be in their final order,
/// and their size must not change afterwards.
void performPixelNopWAs(ArrayRef<MachineFunction *> Functions);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H
