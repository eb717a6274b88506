//===- DebugVariables.h - Reduce debug information to locations -*- C++ -*-===//
//
// Program objects contain the source lines of instructions, but not the
// locations of variables. The intrinsics that describe these would only make
// passes generate other code: they count as instructions, as calls and as uses.
// LLVM's passes aren't free of that, either.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_DEBUGVARIABLES_H
#define KCLC_IR_DEBUGVARIABLES_H

namespace llvm {
class Module;

namespace KGPU {

/// Removes debug intrinsics, and the IDs of loops that only have locations:
/// passes don't merge blocks if that would lose one of two IDs.
void removeDebugVariables(Module &M);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_DEBUGVARIABLES_H
