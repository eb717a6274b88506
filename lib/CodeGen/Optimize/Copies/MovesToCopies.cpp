//===- MovesToCopies.cpp - Replace register moves with COPY ---------------===//

#include "CodeGen/Optimize/Copies/MovesToCopies.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::KGPU;

static bool isPlainMove(const MachineInstr &MI) {
  if (!InstrKind(MI).is(FMOVrr, HFMOVrr, IMOVrr, HIMOVrr) ||
      KGPUInstrInfo::getModifierVal(MI) != Mod::Default)
    return false;
  return MOVCVTInstrInfo::isVRegMoveInstr(MI) ||
         (MI.getOperand(0).getReg().isVirtual() &&
          KGPUInstrInfo::isConstRegOpd(MI, MI.getOperand(1)));
}

void KGPU::turnIntoCopy(MachineInstr &MI) {
  for (unsigned I = MI.getNumOperands(); I > 2;)
    MI.RemoveOperand(--I);
  MI.setDesc(
      MI.getMF()->getSubtarget().getInstrInfo()->get(TargetOpcode::COPY));
}

bool KGPU::replaceMovesWithCopies(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block) {
      if (!isPlainMove(MI))
        continue;
      turnIntoCopy(MI);
      Changed = true;
    }
  return Changed;
}
