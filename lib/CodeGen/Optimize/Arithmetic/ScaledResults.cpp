//===- ScaledResults.cpp - Fold multiplications by 2 and 0.5 --------------===//
//
// Many floating-point instructions have variants that double or halve their
// result. These can replace a following multiplication by 2 or 0.5:
//
//     %2 = FADDrr %0, %1
//     %3 = FMULri %2, 2.0   =>   %3 = FADDMUL2rr %0, %1
//
// For -2 and -0.5, source modifiers can also negate the result.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// A multiplication by 2, 0.5, -2 or -0.5.
struct Scale {
  OpcodeMap Map;
  bool Negates;
};

} // namespace

static Optional<Scale> getScale(const MachineInstr &MI) {
  if (!InstrKind(MI).is(FMULri, HFMULri) || !MI.getOperand(2).isFPImm() ||
      KGPUInstrInfo::getSrcModVal(MI, 0))
    return None;
  const APFloat &Factor = MI.getOperand(2).getFPImm()->getValueAPF();
  const bool Negates = Factor.isNegative() !=
                       bool(KGPUInstrInfo::getSrcModVal(MI, 1) & Mod::Negate);
  if (abs(Factor).isExactlyValue(2))
    return Scale{OpcodeMap::Doubled, Negates};
  if (abs(Factor).isExactlyValue(0.5))
    return Scale{OpcodeMap::Halved, Negates};
  return None;
}

/// Negates the result of \p MI by its source modifiers. That doesn't change
/// the sign of an addition that results in zero: both a - a and -a + a are 0.0.
static void negate(MachineInstr &MI) {
  const auto Negate = [&](unsigned Src) {
    KGPUInstrInfo::setSrcModVal(
        MI, Src,
        Mod::srcModifiers(KGPUInstrInfo::getSrcModVal(MI, Src) ^ Mod::Negate));
  };
  Negate(0);
  if (KGPUInstrInfo::getNumISASrcOpds(MI) == 3)
    Negate(2);
  else if (InstrKind(MI).is(FADDir, FADDri, FADDrr))
    Negate(1);
}

static bool isProduct(const MachineInstr &MI) {
  return KGPUInstrInfo::getNumISASrcOpds(MI) == 2 &&
         !InstrKind(MI).is(FADDir, FADDri, FADDrr);
}

/// Folds the only user of \p MI into it, if that is such a multiplication.
static bool fold(MachineInstr &MI, const KGPUTargetMachine &TM) {
  constexpr uint64_t ChangesResult =
      Mod::Sat | Mod::DestConvert | Mod::Rpt.mask();
  if (!mapOpcode(MI.getOpcode(), OpcodeMap::Doubled) ||
      KGPUInstrInfo::getModifierVal(MI) & ChangesResult)
    return false;
  MachineFunction &MF = *MI.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || !MRI.hasOneNonDBGUse(Result) ||
      KGPURI::isBound(MRI, Result))
    return false;
  MachineInstr &Product = *MRI.use_instr_nodbg_begin(Result);
  const Optional<Scale> By = getScale(Product);
  // In the preamble, multiply-adds can't scale their result. A product in
  // another block may not execute at all.
  if (!By || Product.getParent() != MI.getParent() ||
      (KGPUInstrInfo::getNumISASrcOpds(MI) == 3 &&
       TM.Preambles.isInPreamble(*MI.getParent())) ||
      (By->Negates && !isProduct(MI) && !Product.getFlag(MachineInstr::FmNsz)))
    return false;
  if (By->Negates)
    negate(MI);
  MI.setDesc(MF.getSubtarget().getInstrInfo()->get(
      mapOpcode(MI.getOpcode(), By->Map)));
  const uint64_t Outer = KGPUInstrInfo::getModifierVal(Product);
  KGPUInstrInfo::setModifierVal(MI, KGPUInstrInfo::getModifierVal(MI) |
                                        (Outer & ChangesResult));
  const Register Scaled = Product.getOperand(0).getReg();
  MRI.markUsesInDebugValueAsUndef(Result);
  Product.eraseFromParent();
  MI.getOperand(0).setReg(Scaled);
  return true;
}

bool KGPU::foldScaledResults(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  if (!TM.CompileOpts.ScaledResults)
    return false;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= fold(MI, TM);
  return Changed;
}
