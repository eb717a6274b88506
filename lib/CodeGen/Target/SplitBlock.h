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
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_SPLITBLOCK_H
