//===- NegatedSources.cpp - Fold negations into shifts and dot products ---===//
//
// Shifts use only the lowest 5 bits of their amount, or 4 for half registers.
// So 32 - n, as in rotations, is the same amount as -n, and a source modifier
// can negate n:
//
//     %2 = ISUBir 32, %1
//     %3 = ISHRrr %0, %2   =>   %3 = ISHRrr %0, (neg)%1
//
// Dot products can negate their addend in the same way.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Arithmetic/PlainInstructions.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

static MachineInstr *getDef(const MachineOperand &MO) {
  const MachineRegisterInfo &MRI = MO.getParent()->getMF()->getRegInfo();
  return MO.isReg() && MO.getReg().isVirtual() ? MRI.getVRegDef(MO.getReg())
                                               : nullptr;
}

/// Returns x if \p MI computes N - x, where N is a multiple of \p Divisor, or
/// none.
static Register getSubtracted(const MachineInstr &MI, int64_t Divisor) {
  if (!InstrKind(MI).is(ISUBir, USUBir, HISUBir, HUSUBir) || !isPlain(MI) ||
      !MI.getOperand(1).isImm() || !MI.getOperand(2).isReg() ||
      MI.getOperand(1).getImm() % Divisor)
    return {};
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Value = MI.getOperand(2).getReg();
  return Value.isVirtual() && KGPURI::getKind(MRI, Value) != KGPURI::RegAgg
             ? Value
             : Register();
}

/// Returns the index of the source with the shift amount, or None if \p MI
/// isn't a shift.
static Optional<unsigned> getAmountSource(const MachineInstr &MI) {
  if (InstrKind(MI).is(ISHLrr, ISHRrr, ASHRrr, HISHLrr, HISHRrr, HASHRrr,
                       ISHLir, ISHRir, ASHRir) ||
      InstrKind(MI).is(HISHLir, HISHRir, HASHRir))
    return 1;
  if (ALU3InstrInfo::isShiftMaskMergeInstr(InstrKind(MI)) &&
      KGPUInstrInfo::getISAOpcode(MI) != ALU3_ANDG)
    return 0;
  return None;
}

static bool isHalfShift(const MachineInstr &MI) {
  return KGPUInstrInfo::getInstrClass(MI) == KIC_ALU2
             ? ALU2InstrInfo::is16BitOperation(MI)
             : ALU3InstrInfo::is16BitOperation(MI);
}

static bool foldAmount(MachineInstr &Shift) {
  const Optional<unsigned> Src = getAmountSource(Shift);
  if (!Src || KGPUInstrInfo::getSrcModVal(Shift, *Src))
    return false;
  MachineRegisterInfo &MRI = Shift.getMF()->getRegInfo();
  MachineOperand *Amount =
      &Shift.getOperand(KGPUInstrInfo::getISASrcOpdLoc(Shift, *Src).First);
  MachineInstr *Def = getDef(*Amount);
  // Conversions between 16 and 32 bits keep the bits that matter.
  if (Def && MOVCVTInstrInfo::isIntCVTInstr(*Def) &&
      KGPUInstrInfo::getModifierVal(*Def) == Mod::Default &&
      MRI.hasOneNonDBGUse(Amount->getReg())) {
    Amount = &Def->getOperand(1);
    Def = getDef(*Amount);
  }
  const Register Negated =
      Def ? getSubtracted(*Def, isHalfShift(Shift) ? 16 : 32) : Register();
  if (!Negated)
    return false;
  Amount->setReg(Negated);
  MRI.clearKillFlags(Negated);
  KGPUInstrInfo::setSrcModVal(Shift, *Src, Mod::Negate);
  return true;
}

/// Folds "0 - x" as the addend of a dot product. That wraps around, unlike the
/// modifier of a dot product that saturates.
static bool foldAccumulator(MachineInstr &Product) {
  if (!InstrKind(Product).is(DP2ACCarr, DP2ACCirr, DP2ACCrrr, DP4ACCarr,
                             DP4ACCirr, DP4ACCrrr) ||
      Mod::Sat.get(KGPUInstrInfo::getModifierVal(Product)))
    return false;
  MachineOperand &Addend =
      Product.getOperand(KGPUInstrInfo::getISASrcOpdLoc(Product, 2).First);
  const MachineInstr *Def = getDef(Addend);
  if (!Def || Def->getOpcode() != ISUBir || !Def->getOperand(1).isImm() ||
      Def->getOperand(1).getImm())
    return false;
  const Register Negated = getSubtracted(*Def, 1);
  if (!Negated)
    return false;
  Addend.setReg(Negated);
  Product.getMF()->getRegInfo().clearKillFlags(Negated);
  KGPUInstrInfo::setSrcModVal(
      Product, 2,
      Mod::srcModifiers(KGPUInstrInfo::getSrcModVal(Product, 2) ^ Mod::Negate));
  return true;
}

bool KGPU::foldNegatedSources(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      Changed |= foldAmount(MI) || foldAccumulator(MI);
  return Changed;
}
