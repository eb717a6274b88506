//===- Preamble.h - Finding and making preambles ----------------*- C++ -*-===//
//
// What a preamble is and which blocks belong to one: PreambleSections.h.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_PREAMBLE_H
#define KCLC_CODEGEN_TARGET_PREAMBLE_H

#include "llvm/ADT/SmallVector.h"

namespace llvm {
class BasicBlock;
class CallInst;
class Function;
class MachineBasicBlock;
class MachineFunction;
class MachineModuleInfo;
class Module;

namespace KGPU {

/// Puts an empty preamble in front of \p MF. Returns the block that ends it,
/// for others to fill.
MachineBasicBlock *createPreambleSection(MachineFunction &MF);

/// The calls that enclose the preamble in the IR, both null without one.
std::pair<CallInst *, CallInst *> findPreambleSection(const Function &F);
/// Appends the blocks behind the preamble that only pretend to belong to it.
void findFakePreambleSection(const Function &F,
                             SmallVectorImpl<BasicBlock *> &Blocks);

/// Whether any texture access outside preambles chooses its level of detail per
/// pixel.
bool hasPixLodEnabled(const Module &M, const MachineModuleInfo &MMI);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_PREAMBLE_H
