//===- HalfCoordinates.cpp - Texels at short coordinates ------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// What \p Coordinate extends for one reader alone; none if it is anything
/// else.
static Register getShort(const MachineOperand &Coordinate) {
  const MachineRegisterInfo &MRI =
      Coordinate.getParent()->getMF()->getRegInfo();
  const Register Reg = Coordinate.getReg();
  const MachineInstr *Extension = Reg.isVirtual() && MRI.hasOneNonDBGUse(Reg)
                                      ? MRI.getVRegDef(Reg)
                                      : nullptr;
  if (!Extension || Extension->getOpcode() != CVTr ||
      KGPUInstrInfo::getModifierVal(*Extension) != Mod::Default ||
      MOVCVTInstrInfo::getCVTTypeOpd(*Extension) !=
          MOVCVTInstrInfo::getCVTTypes(KGPU_DT_S16, KGPU_DT_S32))
    return {};
  const Register Short = Extension->getOperand(1).getReg();
  return Short.isVirtual() && MRI.getRegClass(Short) == &HalfRCRegClass &&
                 KGPURI::getKind(MRI, Short) != KGPURI::RegAgg
             ? Short
             : Register();
}

static bool fold(MachineInstr &Read) {
  if (!KGPUInstrInfo::isImageReadInstruction(Read))
    return false;
  const ISAOperandLoc Loc = KGPUInstrInfo::getISASrcOpdLoc(Read, 1);
  SmallVector<MachineOperand *, 3> Coordinates;
  SmallVector<Register, 3> Shorts;
  for (int I = Loc.First; I != Loc.End; ++I) {
    MachineOperand &MO = Read.getOperand(I);
    if (!MO.isReg())
      return false;
    if (KGPURegisterInfo::isNullOrDummyReg(MO.getReg()))
      continue;
    Coordinates.push_back(&MO);
    Shorts.push_back(getShort(MO));
    if (!Shorts.back())
      return false;
  }
  if (Shorts.empty())
    return false;
  MachineFunction &MF = *Read.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  SmallVector<Register, 3> Row;
  for (unsigned I = 0; I != Shorts.size(); ++I)
    Row.push_back(MRI.createVirtualRegister(&HalfRCRegClass));
  if (Row.size() > 1)
    KGPURI::setRegHint(MRI, Row.front(), KGPURI::RegMustVec, Row.size());
  for (unsigned I = 0; I != Shorts.size(); ++I) {
    MRI.clearKillFlags(Shorts[I]);
    BuildMI(*Read.getParent(), Read, Read.getDebugLoc(),
            MF.getSubtarget().getInstrInfo()->get(TargetOpcode::COPY), Row[I])
        .addReg(Shorts[I]);
    Coordinates[I]->setReg(Row[I]);
  }
  return true;
}

bool KGPU::foldHalfCoordinates(MachineFunction &MF) {
  if (!KGPUTargetMachine::get(MF).CompileOpts.HalfCoordinates)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= fold(MI);
  return Changed;
}
