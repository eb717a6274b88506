//===- LoopReciprocals.cpp - Reciprocals for all iterations ---------------===//
//
// Selection makes a reciprocal and a few other steps of each division, behind
// the passes that look for what stays the same in a loop. A loop that divides
// by one number would convert it and take its reciprocal in every iteration.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Pressure/LoopReciprocals.h"
#include "CodeGen/Pressure/PressureMap.h"
#include "CodeGen/Schedule/BranchFiller.h"
#include "CodeGen/Schedule/RegisterAllowance.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace llvm {
class LoopReciprocals : public MachineFunctionPass {
public:
  static char ID;
  LoopReciprocals() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char LoopReciprocals::ID;
INITIALIZE_PASS_BEGIN(LoopReciprocals, "kgpu-loop-reciprocals",
                      "Take reciprocals in front of loops", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(LoopReciprocals, "kgpu-loop-reciprocals",
                    "Take reciprocals in front of loops", false, false)

FunctionPass *llvm::createLoopReciprocalsPass() { return new LoopReciprocals; }

/// From a divisor to its reciprocal: its absolute value, and a conversion.
static constexpr unsigned MostSteps = 3;

using StepList = SmallVector<MachineInstr *, MostSteps>;

static bool isReciprocal(const MachineInstr &MI) {
  return (MI.getOpcode() == FRCPr || MI.getOpcode() == HRCPr) &&
         hasOwnResults(MI);
}

/// Adds \p MI to \p Steps, behind what it needs from \p Loop. False if that is
/// not the same in every iteration, or too much.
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

static bool keepReciprocals(const MachineLoop &Loop) {
  MachineBasicBlock *Entry = Loop.getLoopPreheader();
  if (!Entry || KGPU::hasCall(Loop))
    return false;
  MachineRegisterInfo &MRI = Entry->getParent()->getRegInfo();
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
    for (MachineInstr *Step : Steps) {
      Entry->splice(Entry->getFirstTerminator(), Step->getParent(), Step);
      for (const MachineOperand &MO : Step->operands())
        if (MO.isReg() && MO.getReg().isVirtual())
          MRI.clearKillFlags(MO.getReg());
    }
    Changed = true;
  }
  return Changed;
}

bool LoopReciprocals::runOnMachineFunction(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  bool Changed = false;
  for (MachineLoop *Loop :
       getAnalysis<MachineLoopInfo>().getBase().getLoopsInPreorder())
    Changed |= !TM.Preambles.isInPreamble(*Loop->getHeader()) &&
               keepReciprocals(*Loop);
  return Changed;
}
