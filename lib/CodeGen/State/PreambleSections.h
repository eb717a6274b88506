//===- PreambleSections.h - Code that runs once before a shader -*- C++ -*-===//
//
// One lane runs the preamble, mostly to load uniform data into constant
// registers, before all lanes run the main body. It consists of the first
// blocks of the function, up to the block with `SHPE`, whose only successor
// starts the main body. Most functions have none.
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
  /// The block that ends the preamble; null without one.
  MachineBasicBlock *getPreambleLastBlock(const MachineFunction &MF) const {
    return LastBlocks.lookup(&MF);
  }
  /// Where all lanes start.
  MachineBasicBlock *getMainShaderEntryBlock(const MachineFunction &MF) const;
  bool isInPreamble(const MachineBasicBlock &MBB) const;

  /// Blocks in the middle of shaders that one lane runs while the others are
  /// locked out.
  SmallPtrSet<const MachineBasicBlock *, 4> FakePreambleBlocks;

private:
  DenseMap<const MachineFunction *, MachineBasicBlock *> LastBlocks;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_STATE_PREAMBLESECTIONS_H
