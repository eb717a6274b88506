//===- LoopReciprocals.cpp - Reciprocals that all rounds share ------------===//
//
// Selection makes a reciprocal and a few other steps of each division, behind
// the passes that look for what stays the same in a loop. A loop that divides
// by one number would convert it and take its reciprocal in every round.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Schedule/LoopReciprocals.h"
#include "CodeGen/Pressure/PressureMap.h"
#include "CodeGen/Schedule/BranchFiller.h"
#include "CodeGen/Schedule/RegisterAllowance.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// From a divisor to its reciprocal: its absolute value, and a conversion.
static constexpr unsigned MostSteps = 3;

using StepList = SmallVector<MachineInstr *, MostSteps>;

static bool isReciprocal(const MachineInstr &MI) {
  return (MI.getOpcode() == FRCPr || MI.getOpcode() == HRCPr) &&
         hasOwnResults(MI);
}

/// Adds \p MI to \p Steps, behind what it needs from \p Loop. False if that is
/// not the same in every round, or too much.
static bool collectSteps(MachineInstr &MI, const MachineLoop &Loop,
                         StepList &Steps, unsigned Depth = 1) {
  if (!Loop.contains(&MI) || is_contained(Steps, &MI))
    return true;
  if (Depth > MostSteps || !(isReciprocal(MI) || onlyComputes(MI)))
    return false;
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  for (const MachineOperand &Use : MI.uses())
    if (Use.isReg() && Use.getReg().isVirtual() &&
        !collectSteps(*MRI.getVRegDef(Use.getReg()), Loop, Steps, Depth + 1))
      return false;
  Steps.push_back(&MI);
  return Steps.size() <= MostSteps;
}

/// How many more full registers \p MF may use at no cost.
static unsigned getSpareRegisters(MachineFunction &MF) {
  RegPressureMap Map;
  buildRegPressureMap(MF, Map);
  RegisterPressure Most = {};
  for (const auto &Entry : Map) {
    Most.Full = std::max(Most.Full, Entry.second.Peak.Full.count());
    Most.Half = std::max(Most.Half, Entry.second.Peak.Half.count());
  }
  return getAllowance(MF, Most).Full - Most.Full;
}

bool KGPU::keepReciprocals(const MachineLoop &Loop) {
  MachineBasicBlock *Entry = Loop.getLoopPreheader();
  if (!Entry)
    return false;
  SmallVector<MachineInstr *, 4> Reciprocals;
  for (MachineBasicBlock *Block : Loop.blocks())
    for (MachineInstr &MI : *Block)
      if (isReciprocal(MI))
        Reciprocals.push_back(&MI);
  Optional<unsigned> Spare; // once somebody wants them
  bool Changed = false;
  for (MachineInstr *Reciprocal : Reciprocals) {
    StepList Steps;
    if (!collectSteps(*Reciprocal, Loop, Steps))
      continue;
    if (!Spare)
      Spare = getSpareRegisters(*Entry->getParent());
    // Others may read what the steps before the reciprocal compute.
    if (Steps.size() > *Spare)
      continue;
    *Spare -= Steps.size();
    for (MachineInstr *Step : Steps)
      Entry->splice(Entry->getFirstTerminator(), Step->getParent(), Step);
    Changed = true;
  }
  return Changed;
}
