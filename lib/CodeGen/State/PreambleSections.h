//===- PreambleSections.h - Basic blocks of the preamble --------*- C++ -*-===//
//
// The preamble of a function is the code from its entry to the block with the
// instruction `SHPE`, whose only successor is the entry block of the main code.
// A single lane executes it, usually to load uniform data into constant
// registers, before all lanes execute the main code. Most functions have none.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_STATE_PREAMBLESECTIONS_H
#define KCLC_CODEGEN_STATE_PREAMBLESECTIONS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class MachineBasicBlock;
class MachineFunction;

namespace KGPU {

class PreambleSections {
public:
  void setPreambleLastBlock(const MachineFunction &MF, MachineBasicBlock *End) {
    LastBlocks[&MF] = End;
  }
  /// The last block of the preamble; null if \p MF has none.
  MachineBasicBlock *getPreambleLastBlock(const MachineFunction &MF) const {
    return LastBlocks.lookup(&MF);
  }
  /// The first block that all lanes execute.
  MachineBasicBlock *getMainShaderEntryBlock(const MachineFunction &MF) const;
  bool isInPreamble(const MachineBasicBlock &MBB) const;

  /// Blocks in the main code that a single lane executes while the other lanes
  /// are disabled.
  SmallPtrSet<const MachineBasicBlock *, 4> FakePreambleBlocks;

private:
  DenseMap<const MachineFunction *, MachineBasicBlock *> LastBlocks;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_PREAMBLESECTIONS_H
