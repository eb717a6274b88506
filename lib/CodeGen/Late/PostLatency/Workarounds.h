//===- Workarounds.h - Hazards that waits do not cover ----------*- C++ -*-===//
//
// Some chips stumble over certain sequences of instructions. Each of these
// functions looks for one of them in the finished code, and does nothing on
// chips without the fault.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H
#define KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H

#include "llvm/CodeGen/MachineFunction.h"

namespace llvm {
namespace KGPU {

/// All workarounds that keep the blocks as they are, in their order.
void applyWorkarounds(MachineFunction &MF);

/// A texture instruction has to run before aliases are used, if the program's
/// first one comes too late. Needs the final number of instructions.
void performMk5pErrata140WA(MachineFunction &MF);

/// Some instructions of pixel shaders must not stand at certain places of the
/// whole code. \p Functions are in its order; the places are final.
void performPixelNopWAs(ArrayRef<MachineFunction *> Functions);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_POSTLATENCY_WORKAROUNDS_H
