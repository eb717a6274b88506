//===- TreeStack.h - Reserve registers for the ray-tracing stack ----------===//

#ifndef KCLC_CODEGEN_SELECT_TREESTACK_H
#define KCLC_CODEGEN_SELECT_TREESTACK_H

#include "llvm/MC/MCRegister.h"

namespace llvm {
class MachineFunction;

namespace KGPU {

constexpr unsigned TreeStackSize = 12;
/// In inline assembly, the stack is a vector of 16 elements.
constexpr unsigned AssemblyTreeStackSize = 16;

/// Reserves the stack registers of the tree-traversal unit in all of \p MF, and
/// returns the first one. In shaders, the stack begins at r2, so that they need
/// fewer registers. Kernels can have two stacks: that of inline assembly begins
/// at r2, and that of the intrinsics at r20.
MCPhysReg reserveTreeStack(MachineFunction &MF, bool ForAssembly = false);

/// Removes moves to stack registers that already hold the same value, and moves
/// of undefined values.
void removeTreeStackMoves(MachineFunction &MF);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_TREESTACK_H
