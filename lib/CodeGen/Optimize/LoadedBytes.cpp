//===- LoadedBytes.cpp - Bytes that loads have extended already -----------===//

#include "CodeGen/Optimize/LoadedBytes.h"
#include "CodeGen/Optimize/PlainMoves.h"
#include "CodeGen/Target/Instr/LDSTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

enum class Extension { None, Zero, Sign };

/// What \p MI does to the byte that it reads, if it does no more.
static Extension getOwnExtension(const MachineInstr &MI) {
  if (KGPUInstrInfo::getModifierVal(MI) != Mod::Default)
    return Extension::None;
  if (MI.getOpcode() == HANDri && MI.getOperand(2).isImm() &&
      MI.getOperand(2).getImm() == 255)
    return Extension::Zero;
  const bool IsSigned =
      MI.getOpcode() == CVTr &&
      MOVCVTInstrInfo::getCVTTypeOpd(MI) ==
          MOVCVTInstrInfo::getCVTTypes(KGPU_DT_S8_16, KGPU_DT_S16);
  return IsSigned ? Extension::Sign : Extension::None;
}

static Extension getExtensionOfLoad(const MachineInstr &MI) {
  if (KGPUInstrInfo::isLoadZeroExtend(MI) || MI.getOpcode() == ULDGA8)
    return Extension::Zero;
  return InstrKind(MI).is(BLOADS8g, BLOADS8g64, BLOADS8l, BLOADS8p, ILDGA8)
             ? Extension::Sign
             : Extension::None;
}

static bool isNeedless(const MachineInstr &MI) {
  const Extension Own = getOwnExtension(MI);
  if (Own == Extension::None || !MI.getOperand(0).getReg().isVirtual() ||
      !MI.getOperand(1).isReg() || !MI.getOperand(1).getReg().isVirtual())
    return false;
  const MachineInstr *Load =
      MI.getMF()->getRegInfo().getVRegDef(MI.getOperand(1).getReg());
  return Load && getExtensionOfLoad(*Load) == Own;
}

bool KGPU::reuseExtendedBytes(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block) {
      if (!isNeedless(MI))
        continue;
      turnIntoCopy(MI);
      Changed = true;
    }
  return Changed;
}
