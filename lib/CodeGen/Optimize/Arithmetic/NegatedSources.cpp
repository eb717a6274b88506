//===- NegatedSources.cpp - Amounts and sums that are subtracted ----------===//
//
// Rotations shift to the right by what is left of the width. Shifts look at the
// lowest bits of an amount only, so that the opposite of the other amount does
// as well.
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

static MachineInstr *getProducer(const MachineOperand &MO) {
  const MachineRegisterInfo &MRI = MO.getParent()->getMF()->getRegInfo();
  return MO.isReg() && MO.getReg().isVirtual() ? MRI.getVRegDef(MO.getReg())
                                               : nullptr;
}

/// What \p MI subtracts from a multiple of \p Divisor; none if it does anything
/// else.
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

/// The source that says how far \p MI shifts, or none.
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
  MachineInstr *Producer = getProducer(*Amount);
  // The lowest bits of both widths are the same.
  if (Producer && MOVCVTInstrInfo::isIntCVTInstr(*Producer) &&
      KGPUInstrInfo::getModifierVal(*Producer) == Mod::Default &&
      MRI.hasOneNonDBGUse(Amount->getReg())) {
    Amount = &Producer->getOperand(1);
    Producer = getProducer(*Amount);
  }
  const Register Opposite =
      Producer ? getSubtracted(*Producer, isHalfShift(Shift) ? 16 : 32)
               : Register();
  if (!Opposite)
    return false;
  Amount->setReg(Opposite);
  MRI.clearKillFlags(Opposite);
  KGPUInstrInfo::setSrcModVal(Shift, *Src, Mod::Negate);
  return true;
}

/// A dot product can subtract what it adds its products to.
static bool foldAccumulator(MachineInstr &Product) {
  if (!InstrKind(Product).is(DP2ACCarr, DP2ACCirr, DP2ACCrrr, DP4ACCarr,
                             DP4ACCirr, DP4ACCrrr))
    return false;
  MachineOperand &Sum =
      Product.getOperand(KGPUInstrInfo::getISASrcOpdLoc(Product, 2).First);
  const MachineInstr *Producer = getProducer(Sum);
  if (!Producer || Producer->getOpcode() != ISUBir ||
      !Producer->getOperand(1).isImm() || Producer->getOperand(1).getImm())
    return false;
  const Register Opposite = getSubtracted(*Producer, 1);
  if (!Opposite)
    return false;
  Sum.setReg(Opposite);
  Product.getMF()->getRegInfo().clearKillFlags(Opposite);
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
