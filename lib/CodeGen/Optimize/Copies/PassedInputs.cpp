//===- PassedInputs.cpp - Separate outputs from the inputs they copy ------===//
//
// A shader may copy an input to an output. The coalescer would assign both to
// the same registers, which some drivers forbid by the option
// disable-inout-overlap. So this pass replaces the copies with moves whose
// result is early-clobber, and so interferes with the input.
//
//===----------------------------------------------------------------------===//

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

/// Coalescers and allocators merge the registers of a COPY, but not those of a
/// move whose result is early-clobber.
static void replaceWithMove(MachineInstr &Copy) {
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
  SmallVector<MachineInstr *, 8> InputCopies;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      if (MI.isCopy() && isInput(MRI, MI.getOperand(1).getReg()) &&
          any_of(MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                 KGPUInstrInfo::isOutputMarker))
        InputCopies.push_back(&MI);
  for (MachineInstr *Copy : InputCopies)
    replaceWithMove(*Copy);
  return !InputCopies.empty();
}
