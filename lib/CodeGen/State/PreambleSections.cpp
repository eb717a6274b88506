//===- PreambleSections.cpp - Basic blocks of the preamble ----------------===//

#include "CodeGen/State/PreambleSections.h"
#include "Support/Recovery.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::KGPU;

MachineBasicBlock *
PreambleSections::getMainShaderEntryBlock(const MachineFunction &MF) const {
  MachineBasicBlock *End = getPreambleLastBlock(MF);
  if (!End)
    return const_cast<MachineBasicBlock *>(&MF.front());
  KCLC_ASSERT(End->succ_size() == 1 && " Multiple succesors to SHPE ? ");
  return *End->succ_begin();
}

bool PreambleSections::isInPreamble(const MachineBasicBlock &MBB) const {
  const MachineBasicBlock *End = getPreambleLastBlock(*MBB.getParent());
  return End && (&MBB == End || (!End->pred_empty() &&
                                 is_contained(inverse_depth_first(End), &MBB)));
}
