//===- LoadedBytes.cpp - Bytes that loads have extended already -----------===//

#include "CodeGen/Optimize/LoadedBytes.h"
#include "CodeGen/Optimize/Copies/MovesToCopies.h"
#include "CodeGen/Target/Instr/Classes/LDSTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/ADT/MapVector.h"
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

/// The load that fills the upper half of its register with zeros; 0 for none.
static unsigned getZeroExtendingLoad(unsigned Opcode) {
  switch (Opcode) {
  case BLOADS8g:
    return BLOADZ8g;
  case BLOADS8g64:
    return BLOADZ8g64;
  case BLOADS8l:
    return BLOADZ8l;
  case BLOADS8p:
    return BLOADZ8p;
  default:
    return 0;
  }
}

bool KGPU::readsLowByte(const MachineOperand &Use) {
  const MachineInstr &User = *Use.getParent();
  if (KGPUInstrInfo::isCombineInstruction(User))
    return true;
  const uint64_t Word = KGPUInstrInfo::getModifierVal(User);
  if (InstrKind(User).is(ANDri, HANDri))
    return !Mod::SrcMod[0].get(Word) && !Mod::SrcMod[1].get(Word) &&
           User.getOperand(2).isImm() && isUInt<8>(User.getOperand(2).getImm());
  return InstrKind(User).is(HISTORE8g, HISTORE8g64, HISTORE8l, HISTORE8p);
}

/// Whether \p MI removes the sign of a byte for somebody who reads half words.
/// It can write words itself, which is as good as a conversion.
static bool makesHalfWord(const MachineInstr &MI) {
  const auto Widens = [](const MachineInstr &User) {
    return User.getOpcode() == CVTr &&
           MOVCVTInstrInfo::getCVTTypeOpd(User) ==
               MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U16, KGPU_DT_U32);
  };
  return getOwnExtension(MI) == Extension::Zero &&
         !all_of(MI.getMF()->getRegInfo().use_nodbg_instructions(
                     MI.getOperand(0).getReg()),
                 Widens);
}

/// Most bytes are unsigned, and need their sign removed if they get one. Loads
/// from one address stay alike, as they may become one.
static void loadUnsigned(MachineBasicBlock &Block) {
  struct Group {
    SmallVector<MachineInstr *, 4> Loads;
    bool IsAble = true, IsUseful = false;
  };
  MapVector<Register, Group> Groups;
  const MachineRegisterInfo &MRI = Block.getParent()->getRegInfo();
  for (MachineInstr &MI : Block) {
    if (!getZeroExtendingLoad(MI.getOpcode()) || !MI.getOperand(1).isReg())
      continue;
    const Register Byte = MI.getOperand(0).getReg();
    Group &G = Groups[MI.getOperand(1).getReg()];
    G.Loads.push_back(&MI);
    G.IsAble &= all_of(MRI.use_nodbg_operands(Byte), readsLowByte);
    G.IsUseful |= any_of(MRI.use_nodbg_instructions(Byte), makesHalfWord);
  }
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  for (const auto &[Address, G] : Groups)
    if (G.IsAble && G.IsUseful)
      for (MachineInstr *Load : G.Loads)
        Load->setDesc(TII.get(getZeroExtendingLoad(Load->getOpcode())));
}

bool KGPU::reuseExtendedBytes(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    loadUnsigned(Block);
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block) {
      if (!isNeedless(MI))
        continue;
      turnIntoCopy(MI);
      Changed = true;
    }
  return Changed;
}
