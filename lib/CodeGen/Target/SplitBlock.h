//===- SplitBlock.h - Two blocks out of one ---------------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_TARGET_SPLITBLOCK_H
#define KCLC_CODEGEN_TARGET_SPLITBLOCK_H

namespace llvm {
class MachineBasicBlock;
class MachineInstr;

namespace KGPU {
/// Moves \p MI and what follows it into a new block right behind, to which the
/// old one now leads. Either may be all that the block has:
/// MachineBasicBlock::splitAt() cannot cut at the ends of a block.
MachineBasicBlock &splitBefore(MachineInstr &MI);
/// Puts a new block on the path from \p From to \p To and returns it; null if
/// nobody knows how to lead the branch there. Needs SSA form.
MachineBasicBlock *splitPath(MachineBasicBlock &From, MachineBasicBlock &To);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_SPLITBLOCK_H
