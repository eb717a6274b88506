//===- SplitBlock.h - Split basic blocks and CFG edges ----------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_SPLITBLOCK_H
#define KCLC_CODEGEN_TARGET_SPLITBLOCK_H

namespace llvm {
class MachineBasicBlock;
class MachineInstr;

namespace KGPU {
/// Moves \p MI and all instructions after it to a new layout successor, into
/// which the old block falls through. \p MI may also be the first instruction,
/// before which MachineBasicBlock::splitAt() can't split.
MachineBasicBlock &splitBefore(MachineInstr &MI);
/// Inserts a new block on the edge from \p From to \p To and returns it, or
/// null if the branch of \p From can't be analysed. Needs SSA form.
MachineBasicBlock *splitEdge(MachineBasicBlock &From, MachineBasicBlock &To);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_SPLITBLOCK_H
