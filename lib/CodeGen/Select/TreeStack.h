//===- TreeStack.h - The registers of the tree-traversal unit ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_SELECT_TREESTACK_H
#define KCLC_CODEGEN_SELECT_TREESTACK_H

#include "llvm/MC/MCRegister.h"

namespace llvm {
class MachineFunction;

namespace KGPU {

constexpr unsigned TreeStackSize = 12;
/// Assembly hands over all that a vector of the language holds.
constexpr unsigned AssemblyTreeStackSize = 16;

/// Keeps the registers of the stack for the unit, in all of \p MF. Returns the
/// first one. Shaders have fewer registers if it lies in front; kernels keep
/// that place for assembly, which has a stack of its own.
MCPhysReg reserveTreeStack(MachineFunction &MF, bool ForAssembly = false);

/// Deletes moves to the stack of what is there already. Values that nobody
/// defines leave it as it is.
void removeTreeStackMoves(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_TREESTACK_H
