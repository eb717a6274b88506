//===- HalfCoordinates.cpp - Read images at 16-bit coordinates ------------===//
//
// Reads of writable images accept their coordinates in half registers, and
// sign-extend them. If all coordinates of a read are sign-extended from half
// registers, and the extended values have no other use, the read uses the half
// registers. Needs the option HalfCoordinates:
//
//     %2:fullrc = CVTr %0 (s16 to s32)
//     %3:fullrc = CVTr %1 (s16 to s32)
//     image read at %2, %3               =>   image read at %0, %1
//
//===----------------------------------------------------------------------===//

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

/// Returns the half register that \p Coordinate is extended from, if the
/// extension has no other use.
static Register getHalfRegister(const MachineOperand &Coordinate) {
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
  const Register Half = Extension->getOperand(1).getReg();
  return Half.isVirtual() && MRI.getRegClass(Half) == &HalfRCRegClass &&
                 KGPURI::getKind(MRI, Half) != KGPURI::RegAgg
             ? Half
             : Register();
}

static bool fold(MachineInstr &Read) {
  if (!KGPUInstrInfo::isImageReadInstruction(Read))
    return false;
  const ISAOperandLoc Loc = KGPUInstrInfo::getISASrcOpdLoc(Read, 1);
  SmallVector<MachineOperand *, 3> Coordinates;
  SmallVector<Register, 3> Halves;
  for (int I = Loc.First; I != Loc.End; ++I) {
    MachineOperand &MO = Read.getOperand(I);
    if (!MO.isReg())
      return false;
    if (KGPURegisterInfo::isNullOrDummyReg(MO.getReg()))
      continue;
    Coordinates.push_back(&MO);
    Halves.push_back(getHalfRegister(MO));
    if (!Halves.back())
      return false;
  }
  if (Halves.empty())
    return false;
  MachineFunction &MF = *Read.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  SmallVector<Register, 3> Vector;
  for (unsigned I = 0; I != Halves.size(); ++I)
    Vector.push_back(MRI.createVirtualRegister(&HalfRCRegClass));
  if (Vector.size() > 1)
    KGPURI::setRegHint(MRI, Vector.front(), KGPURI::RegMustVec, Vector.size());
  for (unsigned I = 0; I != Halves.size(); ++I) {
    MRI.clearKillFlags(Halves[I]);
    BuildMI(*Read.getParent(), Read, Read.getDebugLoc(),
            MF.getSubtarget().getInstrInfo()->get(TargetOpcode::COPY),
            Vector[I])
        .addReg(Halves[I]);
    Coordinates[I]->setReg(Vector[I]);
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
