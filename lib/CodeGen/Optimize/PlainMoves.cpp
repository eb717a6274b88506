//===- PlainMoves.cpp - Moves that the infrastructure knows ---------------===//

#include "CodeGen/Optimize/PlainMoves.h"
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

bool KGPU::usePlainCopies(MachineFunction &MF) {
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block) {
      if (!isPlainMove(MI))
        continue;
      MI.RemoveOperand(2);
      MI.setDesc(TII.get(TargetOpcode::COPY));
      Changed = true;
    }
  return Changed;
}
