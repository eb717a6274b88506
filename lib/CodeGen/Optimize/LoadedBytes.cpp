//===- LoadedBytes.cpp - Remove redundant extensions of bytes -------------===//
//
// Loads of bytes sign- or zero-extend them to 16 bits, so that the same
// extension afterwards is redundant. If all users of a sign-extending load read
// only the low byte, it can become a zero-extending one, to save an extension:
//
//     %1:halfrc = BLOADS8g %0, 0          %1:halfrc = BLOADZ8g %0, 0
//     %2:halfrc = HANDri %1, 255     =>   %2:halfrc = COPY %1
//
//===----------------------------------------------------------------------===//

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

/// Returns how \p MI extends a byte in a half register to 16 bits, or None if
/// it does anything else.
static Extension getExtension(const MachineInstr &MI) {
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

static bool isRedundantExtension(const MachineInstr &MI) {
  const Extension Kind = getExtension(MI);
  if (Kind == Extension::None || !MI.getOperand(0).getReg().isVirtual() ||
      !MI.getOperand(1).isReg() || !MI.getOperand(1).getReg().isVirtual())
    return false;
  const MachineInstr *Load =
      MI.getMF()->getRegInfo().getVRegDef(MI.getOperand(1).getReg());
  return Load && getExtensionOfLoad(*Load) == Kind;
}

/// Returns the zero-extending form of a sign-extending load, or 0 for other
/// opcodes.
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

/// Whether a zero-extending load saves \p MI. That isn't so if all users
/// extend its result to 32 bits: \p MI can define these itself, and then costs
/// no more than the conversion that would remain.
static bool isUsefulZeroExtension(const MachineInstr &MI) {
  const auto Widens = [](const MachineInstr &User) {
    return User.getOpcode() == CVTr &&
           MOVCVTInstrInfo::getCVTTypeOpd(User) ==
               MOVCVTInstrInfo::getCVTTypes(KGPU_DT_U16, KGPU_DT_U32);
  };
  return getExtension(MI) == Extension::Zero &&
         !all_of(MI.getMF()->getRegInfo().use_nodbg_instructions(
                     MI.getOperand(0).getReg()),
                 Widens);
}

/// Makes loads zero-extending, if that saves an extension. All loads with the
/// same address register are changed or none, since they may be vectorised
/// later.
static void useZeroExtendingLoads(MachineBasicBlock &Block) {
  struct Group {
    SmallVector<MachineInstr *, 4> Loads;
    bool CanReplace = true, IsUseful = false;
  };
  MapVector<Register, Group> Groups;
  const MachineRegisterInfo &MRI = Block.getParent()->getRegInfo();
  for (MachineInstr &MI : Block) {
    if (!getZeroExtendingLoad(MI.getOpcode()) || !MI.getOperand(1).isReg())
      continue;
    const Register Byte = MI.getOperand(0).getReg();
    Group &G = Groups[MI.getOperand(1).getReg()];
    G.Loads.push_back(&MI);
    G.CanReplace &= all_of(MRI.use_nodbg_operands(Byte), readsLowByte);
    G.IsUseful |=
        any_of(MRI.use_nodbg_instructions(Byte), isUsefulZeroExtension);
  }
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  for (const auto &[Address, G] : Groups)
    if (G.CanReplace && G.IsUseful)
      for (MachineInstr *Load : G.Loads)
        Load->setDesc(TII.get(getZeroExtendingLoad(Load->getOpcode())));
}

bool KGPU::reuseExtendedBytes(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    useZeroExtendingLoads(Block);
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block) {
      if (!isRedundantExtension(MI))
        continue;
      turnIntoCopy(MI);
      Changed = true;
    }
  return Changed;
}
