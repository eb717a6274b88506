//===- IdleSlots.cpp - Cycles in which a branch waits ---------------------===//

#include "CodeGen/Schedule/IdleSlots.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

using namespace llvm;
using namespace llvm::KGPU;

IdleSlots::IdleSlots(const MachineBasicBlock &Block, bool IgnoresSlowUnits)
    : Starts(IgnoresSlowUnits) {
  unsigned Slots = 0;
  for (const MachineInstr &MI : Block) {
    if (MI.isDebugInstr() || MI.isPHI())
      continue;
    const unsigned Start = Starts.add(MI);
    if (MI.isTerminator()) {
      BranchStart = Start;
      Left = Start > Slots ? Start - Slots : 0;
      return;
    }
    Slots += getIssueUnit(MI) != IssueUnit::None;
  }
}
