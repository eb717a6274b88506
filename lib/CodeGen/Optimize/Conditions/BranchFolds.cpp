//===- BranchFolds.cpp - Fold "and" and "or" into branches ----------------===//
//
// Folds a logical "and" or "or" of two conditions into the branch that uses it.
// BRAA branches if both of its predicates are true, BRAO if at least one is.
// Comparisons can write these predicates directly:
//
//     %a = ICMP32rr %x, %y, 0            %p:predrc = ICMP32rr %x, %y, 0
//     %b = ICMP32rr %x, %z, 0            %q:predrc = ICMP32rr %x, %z, 0
//     %c:predrc = ANDrr %a, %b      =>   BRAA %p, %q, %bb.1
//     BRANCH %c, %bb.1
//
// That saves the logical operation, and the time until its result is available.
// A comparison with other uses remains in addition to the new one, and is only
// folded if it is in the block of the branch.
//
// Can also fold the test "x & 1" if x is 0 or 1: the instruction that computes
// x is cloned, and the clone writes the predicate.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Conditions/TruthValues.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/Instr/Classes/MOVCVTInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

struct Condition {
  /// The instruction that computes it, or null if it can't write a predicate.
  MachineInstr *Def = nullptr;
  bool IsNegated = false;
  bool HasOtherUses = false;
};

} // namespace

static bool isLogical(InstrKind K) {
  return K.is(ANDri, ANDrr, HANDri, HANDrr, ORri, ORrr) ||
         K.is(HORri, HORrr, XORri, XORrr, HXORri, HXORrr) || K.is(NOTr, HNOTr);
}

/// Whether the result of \p MI can be a predicate register instead.
static bool canWritePredicate(const MachineInstr &MI) {
  return (ALU2InstrInfo::isCompareInstruction(MI) || isLogical(MI)) &&
         !KGPUInstrInfo::isRelAddrInstruction(MI) &&
         !Mod::Rpt.get(KGPUInstrInfo::getModifierVal(MI)) &&
         none_of(MI.uses(), [](const MachineOperand &MO) {
           return MO.isReg() && MO.getReg().isPhysical() &&
                  !KGPURegisterInfo::isConstReg(MO.getReg());
         });
}

/// Finds the instruction that computes the condition in \p Reg, looking
/// through conversions. \p Modifier is the source modifier of the operand that
/// reads it.
static Condition findCondition(const MachineRegisterInfo &MRI, Register Reg,
                               unsigned Modifier) {
  Condition Found;
  if (Modifier > Mod::Negate)
    return Found;
  Found.IsNegated = Modifier == Mod::Negate;
  while (Reg.isVirtual()) {
    MachineInstr *Def = MRI.getVRegDef(Reg);
    if (!Def)
      break;
    Found.HasOtherUses |= !MRI.hasOneNonDBGUse(Reg);
    const bool IsConversion =
        Def->isCopy() || MOVCVTInstrInfo::isIntCVTInstr(*Def);
    if (!IsConversion) {
      if (canWritePredicate(*Def))
        Found.Def = Def;
      break;
    }
    if (!Def->getOperand(1).isReg() ||
        (!Def->isCopy() && (KGPUInstrInfo::getSrcModVal(*Def, 0) ||
                            Mod::Sat.get(KGPUInstrInfo::getModifierVal(*Def)))))
      break;
    Reg = Def->getOperand(1).getReg();
  }
  return Found;
}

/// Clones \p Def with a predicate register as its result, and returns that.
static Register definePredicate(MachineInstr &Def) {
  MachineFunction &MF = *Def.getMF();
  const Register Predicate =
      MF.getRegInfo().createVirtualRegister(&PredRCRegClass);
  MachineInstr *Copy = MF.CloneMachineInstr(&Def);
  Def.getParent()->insert(Def.getIterator(), Copy);
  Copy->getOperand(0).setReg(Predicate);
  for (MachineOperand &MO : Copy->uses())
    if (MO.isReg())
      MO.setIsKill(false);
  uint64_t Word = KGPUInstrInfo::getModifierVal(*Copy);
  Mod::PredicateResult.set(Word, 1);
  KGPUInstrInfo::setModifierVal(*Copy, Word);
  return Predicate;
}

static bool fold(MachineInstr &Branch) {
  MachineFunction &MF = *Branch.getMF();
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  const Register Predicate = Branch.getOperand(0).getReg();
  uint64_t Word = KGPUInstrInfo::getModifierVal(Branch);
  if (Mod::Sat.get(Word) || !Predicate.isVirtual() ||
      !MRI.hasOneNonDBGUse(Predicate))
    return false;
  const MachineInstr &Logical = *MRI.getVRegDef(Predicate);
  const uint64_t LogicalWord = KGPUInstrInfo::getModifierVal(Logical);
  if (!InstrKind(Logical).is(ANDrr, HANDrr, ORrr, HORrr) ||
      Mod::Sat.get(LogicalWord))
    return false;
  Condition Parts[2];
  for (unsigned I = 0; I < 2; ++I) {
    const Register Part = Logical.getOperand(1 + I).getReg();
    const unsigned Modifier = Mod::SrcMod[I].get(LogicalWord);
    Parts[I] = findCondition(MRI, Part, Modifier);
    // Of integers other than 0 and 1, the bitwise "and" may be 0 although both
    // are true, the complement of a true one may have the lowest bit set, and a
    // conversion may truncate a true one to 0.
    const bool NeedsBoolean = InstrKind(Logical).is(ANDrr, HANDrr) ||
                              Modifier || Parts[I].Def != MRI.getVRegDef(Part);
    if (!Parts[I].Def || (NeedsBoolean && !isTruthValue(MRI, Part)))
      return false;
  }

  // If several branches use a condition of another block, each of them would
  // keep one of the few predicate registers live from there on.
  if (any_of(Parts, [&](const Condition &Part) {
        return Part.HasOtherUses && Part.Def->getParent() != Branch.getParent();
      }))
    return false;

  // De Morgan: !(a && b) is !a || !b.
  const bool IsNegated = Mod::SrcMod[0].get(Word) == Mod::Negate;
  const bool IsAnd = InstrKind(Logical).is(ANDrr, HANDrr) != IsNegated;
  for (unsigned I = 0; I < 2; ++I)
    Mod::SrcMod[I].set(Word, Parts[I].IsNegated != IsNegated ? Mod::Negate
                                                             : Mod::None);
  const Register First = definePredicate(*Parts[0].Def),
                 Second = definePredicate(*Parts[1].Def);
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  BuildMI(*Branch.getParent(), Branch, Branch.getDebugLoc(),
          TII.get(IsAnd ? BRAA : BRAO))
      .addReg(First)
      .addReg(Second)
      .add(Branch.getOperand(1))
      .addImm(Word);
  Branch.eraseFromParent();
  return true;
}

/// Replaces \p Test, the predicate "x & 1" of a Boolean x, with a predicate
/// that the def of x writes.
static bool foldLowBitTest(MachineInstr &Test) {
  MachineRegisterInfo &MRI = Test.getMF()->getRegInfo();
  if (!InstrKind(Test).is(ANDri, HANDri) ||
      KGPUInstrInfo::getModifierVal(Test) !=
          (Mod::Default | Mod::PredicateResult) ||
      !Test.getOperand(2).isImm() || Test.getOperand(2).getImm() != 1 ||
      !Test.getOperand(1).isReg() ||
      !isTruthValue(MRI, Test.getOperand(1).getReg()))
    return false;
  MachineInstr *Def =
      findCondition(MRI, Test.getOperand(1).getReg(), Mod::None).Def;
  const Register Result = Test.getOperand(0).getReg();
  if (!Def || Def->getParent() != Test.getParent() || !Result.isVirtual())
    return false;
  const Register Predicate = definePredicate(*Def);
  Test.eraseFromParent();
  MRI.replaceRegWith(Result, Predicate);
  return true;
}

bool KGPU::foldBranchConditions(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      Changed |= foldLowBitTest(MI);
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block.terminators()))
      if (MI.getOpcode() == BRANCH)
        Changed |= fold(MI);
  return Changed;
}
