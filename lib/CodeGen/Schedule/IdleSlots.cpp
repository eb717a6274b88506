//===- IdleSlots.cpp - Cycles in which a branch waits ---------------------===//

#include "CodeGen/Schedule/IdleSlots.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

using namespace llvm;
using namespace llvm::KGPU;

IdleSlots::IdleSlots(const MachineBasicBlock &Block, bool IgnoresSlowUnits,
                     bool KeepsOrder)
    : Starts(IgnoresSlowUnits) {
  unsigned Slots = 0, Next = 0;
  for (const MachineInstr &MI : Block) {
    if (MI.isDebugInstr() || MI.isPHI())
      continue;
    const unsigned Start = Starts.add(MI, Next);
    if (MI.isTerminator()) {
      BranchStart = Start;
      Left = Start > Slots ? Start - Slots : 0;
      LeftAtEnd = Start - Next;
      return;
    }
    const bool TakesSlot = getIssueUnit(MI) != IssueUnit::None;
    Slots += TakesSlot;
    if (KeepsOrder)
      Next = Start + TakesSlot;
  }
}
