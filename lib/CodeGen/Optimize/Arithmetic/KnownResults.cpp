//===- KnownResults.cpp - Fold arithmetic whose result is known -----------===//
//
// Replaces an instruction with an immediate, if the known bits of its sources
// determine the result, or with the source that is always equal to the result:
// "(x >> 28) & 15" needs no mask, and "(x & 15) < 16" is 1.
//
// Only runs on shaders: in 2,500 kernels it replaced a single instruction.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "CodeGen/Values/KnownValues.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> FoldResults(
    "enable-simple-folder", cl::init(true), cl::Hidden,
    cl::desc("Enable SimpleFolder folding (value analysis runs regardless)"));
static cl::opt<unsigned>
    MaxFolds("max-simple-folder-folds", cl::init(~0u), cl::Hidden,
             cl::desc("The maximum number of SimpleFolder folds to perform, "
                      "in each function"));

static bool isCandidate(const MachineInstr &MI, const KnownValues &Known) {
  return Known.getWidth(MI) && KGPUInstrInfo::isALU(MI) && isPlain(MI) &&
         !MI.mayLoadOrStore() && !KGPUInstrInfo::isRelAddrInstruction(MI) &&
         (KGPUInstrInfo::getInstrClass(MI) != KIC_MOV ||
          MOVCVTInstrInfo::isCVTInstr(MI)) &&
         !KGPURI::isBound(MI.getMF()->getRegInfo(), MI.getOperand(0).getReg());
}

/// Returns the index of the operand that is always at least as large as the
/// other one, or None.
static Optional<unsigned> findLarger(const KnownBits &A, const KnownBits &B) {
  if (A.getMinValue().uge(B.getMaxValue()))
    return 0;
  if (B.getMinValue().uge(A.getMaxValue()))
    return 1;
  return None;
}

/// Returns the index of a source that always equals the result, or None.
static Optional<unsigned> findEqualSource(const MachineInstr &MI,
                                          const KnownValues &Known) {
  const unsigned Width = Known.getWidth(MI);
  const auto Get = [&](unsigned Src) {
    return Known.getSource(MI, Src, Width);
  };
  switch (MI.getOpcode()) {
  case ANDri:
  case ANDrr:
  case HANDri:
  case HANDrr:
    // Each bit is 0 in the first source or 1 in the mask.
    if ((Get(0).Zero | Get(1).One).isAllOnes())
      return 0;
    if ((Get(1).Zero | Get(0).One).isAllOnes())
      return 1;
    return None;
  case IADDri:
  case IADDrr:
  case UADDri:
  case UADDrr:
  case ORri:
  case ORrr:
  case XORri:
  case XORrr:
  case ISHLri:
  case ISHRri:
  case ASHRri:
    if (Get(1).isZero())
      return 0;
    return None;
  case UMAXri:
  case UMAXrr:
    return findLarger(Get(0), Get(1));
  case UMINri:
  case UMINrr:
    if (const Optional<unsigned> Larger = findLarger(Get(0), Get(1)))
      return 1 - *Larger;
    return None;
  default:
    return None;
  }
}

static bool foldResult(MachineInstr &MI, const KnownValues &Known) {
  MachineFunction &MF = *MI.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  const Register Result = MI.getOperand(0).getReg();
  const unsigned Width = Known.getWidth(MI);
  const KnownBits Value = Known.get(Result, Width);
  if (Value.isConstant()) {
    MI.setDesc(
        MF.getSubtarget().getInstrInfo()->get(Width == 32 ? IMOVri : HIMOVri));
    while (MI.getNumOperands() > 1)
      MI.RemoveOperand(1);
    MachineInstrBuilder(MF, MI)
        .addImm(Value.getConstant().getSExtValue())
        .addImm(Mod::Default);
    return true;
  }
  const Optional<unsigned> Src = findEqualSource(MI, Known);
  if (!Src || !MI.getOperand(1 + *Src).isReg())
    return false;
  const Register Same = MI.getOperand(1 + *Src).getReg();
  if (!Same.isVirtual() || MRI.getRegClass(Same) != MRI.getRegClass(Result) ||
      KGPURI::isBound(MRI, Same))
    return false;
  MRI.clearKillFlags(Same);
  MRI.replaceRegWith(Result, Same);
  MI.eraseFromParent();
  return true;
}

bool KGPU::foldKnownResults(MachineFunction &MF) {
  const ProgramKind &Program = KGPUTargetMachine::get(MF).CompileOpts.Program;
  if (Program.isKernel() || Program.Language == Language_None || !FoldResults)
    return false;
  unsigned NumFolded = 0;
  const KnownValues Known(MF);
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      if (NumFolded != MaxFolds && isCandidate(MI, Known))
        NumFolded += foldResult(MI, Known);
  return NumFolded;
}
