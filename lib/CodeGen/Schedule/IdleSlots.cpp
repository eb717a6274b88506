//===- IdleSlots.cpp - Find idle issue slots before a branch --------------===//

#include "CodeGen/Schedule/IdleSlots.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Schedule/WaveClock.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

using namespace llvm;
using namespace llvm::KGPU;

IdleSlots::IdleSlots(const MachineBasicBlock &Block, bool IgnoresSlowUnits,
                     bool KeepsOrder)
    : Starts(IgnoresSlowUnits) {
  SmallVector<unsigned, 32> Used;
  unsigned Next = 0;
  for (const MachineInstr &MI : Block) {
    if (MI.isDebugInstr() || MI.isPHI())
      continue;
    const unsigned Start = Starts.add(MI, Next);
    if (MI.isTerminator()) {
      Taken.resize(Start);
      NumFree = Start > Used.size() ? Start - Used.size() : 0;
      NumFreeAtEnd = Start - Next;
      break;
    }
    const bool TakesSlot = getIssueUnit(MI) != IssueUnit::None;
    if (TakesSlot)
      Used.push_back(Start);
    if (KeepsOrder) {
      Next = Start + TakesSlot;
      Order.emplace_back(&MI, Start);
    }
  }
  if (NumFree)
    for (const unsigned Start : Used)
      occupy(Start);
}

unsigned IdleSlots::occupy(unsigned Start) {
  while (Start < Taken.size() && Taken.test(Start))
    ++Start;
  if (Start < Taken.size())
    Taken.set(Start);
  return Start;
}

unsigned IdleSlots::getEarliest(const MachineInstr &MI) {
  unsigned Start = Starts.add(MI);
  for (const auto &[Other, Slot] : Order)
    if (Slot >= Start &&
        (getIssueUnit(*Other) == IssueUnit::Sync || !canSwap(*Other, MI)))
      Start = Slot + 1;
  return Start;
}

bool IdleSlots::take(const MachineInstr &MI, bool IsNeeded) {
  const unsigned Start = occupy(getEarliest(MI));
  if (Start >= Taken.size() && !IsNeeded)
    return false;
  // Instructions that use its result can't start before this slot.
  Starts.add(MI, Start);
  if (!Order.empty())
    Order.emplace_back(&MI, Start);
  NumFree -= NumFree != 0;
  NumFreeAtEnd -= NumFreeAtEnd != 0;
  return true;
}
