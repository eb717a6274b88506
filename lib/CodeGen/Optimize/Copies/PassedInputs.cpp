//===- PassedInputs.cpp - Outputs that are inputs as they came ------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> DisableOverlap(
    "disable-inout-overlap", cl::init(false), cl::Hidden,
    cl::desc("Disable optimizing input and output register overlapping."));

static bool isInput(const MachineRegisterInfo &MRI, Register Reg) {
  const MachineInstr *Def =
      Reg.isVirtual() ? MRI.getUniqueVRegDef(Reg) : nullptr;
  return Def && KGPUInstrInfo::isFakeMove(*Def);
}

/// The allocators and all before them join the two registers of a copy, but not
/// those of a move that seems to write before it reads.
static void makeMove(MachineInstr &Copy) {
  const TargetInstrInfo &TII = *Copy.getMF()->getSubtarget().getInstrInfo();
  const bool IsHalf = KGPUInstrInfo::isHalfReg(Copy.getMF()->getRegInfo(),
                                               Copy.getOperand(0).getReg());
  BuildMI(*Copy.getParent(), Copy, Copy.getDebugLoc(),
          TII.get(IsHalf ? KGPU::HIMOVrr : KGPU::IMOVrr))
      .addDef(Copy.getOperand(0).getReg(), RegState::EarlyClobber)
      .addReg(Copy.getOperand(1).getReg())
      .addImm(Mod::Default);
  Copy.eraseFromParent();
}

bool KGPU::separatePassedInputs(MachineFunction &MF) {
  if (!DisableOverlap)
    return false;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  SmallVector<MachineInstr *, 8> Passing;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      if (MI.isCopy() && isInput(MRI, MI.getOperand(1).getReg()) &&
          any_of(MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                 KGPUInstrInfo::isOutputNote))
        Passing.push_back(&MI);
  for (MachineInstr *Copy : Passing)
    makeMove(*Copy);
  return !Passing.empty();
}
