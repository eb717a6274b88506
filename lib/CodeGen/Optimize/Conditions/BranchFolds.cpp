//===- BranchFolds.cpp - Branches on two conditions at once ---------------===//
//
// A combined condition takes a chain of comparison, conversion, "and" and
// branch, each of which waits for the one before. Two comparisons that write
// predicates need not wait for each other.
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

/// One of the two conditions.
struct Condition {
  MachineInstr *Producer = nullptr;
  bool IsNegated = false;
  /// Whether others read it, too.
  bool IsShared = false;
};

} // namespace

static bool isLogical(InstrKind K) {
  return K.is(ANDri, ANDrr, HANDri, HANDrr, ORri, ORrr) ||
         K.is(HORri, HORrr, XORri, XORrr, HXORri, HXORrr) || K.is(NOTr, HNOTr);
}

/// Whether the instruction can write a predicate in place of its result.
static bool canWritePredicate(const MachineInstr &MI) {
  return (ALU2InstrInfo::isCompareInstruction(MI) || isLogical(MI)) &&
         !KGPUInstrInfo::isRelAddrInstruction(MI) &&
         !Mod::Rpt.get(KGPUInstrInfo::getModifierVal(MI)) &&
         none_of(MI.uses(), [](const MachineOperand &MO) {
           return MO.isReg() && MO.getReg().isPhysical() &&
                  !KGPURegisterInfo::isConstReg(MO.getReg());
         });
}

/// Finds what computes the condition in \p Reg, through conversions. The
/// modifier of the operand that reads it is \p Modifier.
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
    Found.IsShared |= !MRI.hasOneNonDBGUse(Reg);
    const bool IsConversion =
        Def->isCopy() || MOVCVTInstrInfo::isIntCVTInstr(*Def);
    if (!IsConversion) {
      if (canWritePredicate(*Def))
        Found.Producer = Def;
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

/// Lets a copy of \p Producer write a predicate.
static Register definePredicate(MachineInstr &Producer) {
  MachineFunction &MF = *Producer.getMF();
  const Register Predicate =
      MF.getRegInfo().createVirtualRegister(&PredRCRegClass);
  MachineInstr *Copy = MF.CloneMachineInstr(&Producer);
  Producer.getParent()->insert(Producer.getIterator(), Copy);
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
  const MachineInstr &Join = *MRI.getVRegDef(Predicate);
  const uint64_t JoinWord = KGPUInstrInfo::getModifierVal(Join);
  if (!InstrKind(Join).is(ANDrr, HANDrr, ORrr, HORrr) || Mod::Sat.get(JoinWord))
    return false;
  Condition Parts[2];
  for (unsigned I = 0; I < 2; ++I) {
    const Register Part = Join.getOperand(1 + I).getReg();
    const unsigned Modifier = Mod::SrcMod[I].get(JoinWord);
    Parts[I] = findCondition(MRI, Part, Modifier);
    // Other numbers may have no bit in common, or a complement that is none.
    const bool NeedsTruth = InstrKind(Join).is(ANDrr, HANDrr) || Modifier;
    if (!Parts[I].Producer || (NeedsTruth && !isTruthValue(MRI, Part)))
      return false;
  }

  // From far away each of several branches would take a predicate register for
  // the same condition, and there are few.
  if (any_of(Parts, [&](const Condition &Part) {
        return Part.IsShared &&
               Part.Producer->getParent() != Branch.getParent();
      }))
    return false;

  // Not both are true when either is false.
  const bool IsNegated = Mod::SrcMod[0].get(Word) == Mod::Negate;
  const bool IsAnd = InstrKind(Join).is(ANDrr, HANDrr) != IsNegated;
  for (unsigned I = 0; I < 2; ++I)
    Mod::SrcMod[I].set(Word, Parts[I].IsNegated != IsNegated ? Mod::Negate
                                                             : Mod::None);
  const Register First = definePredicate(*Parts[0].Producer),
                 Second = definePredicate(*Parts[1].Producer);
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

/// Lets the instruction that computes a truth value write the predicate for
/// which \p Test only looks at its lowest bit.
static bool foldTruthTest(MachineInstr &Test) {
  MachineRegisterInfo &MRI = Test.getMF()->getRegInfo();
  if (!InstrKind(Test).is(ANDri, HANDri) ||
      KGPUInstrInfo::getModifierVal(Test) !=
          (Mod::Default | Mod::PredicateResult) ||
      !Test.getOperand(2).isImm() || Test.getOperand(2).getImm() != 1 ||
      !Test.getOperand(1).isReg() ||
      !isTruthValue(MRI, Test.getOperand(1).getReg()))
    return false;
  MachineInstr *Producer =
      findCondition(MRI, Test.getOperand(1).getReg(), Mod::None).Producer;
  const Register Result = Test.getOperand(0).getReg();
  if (!Producer || Producer->getParent() != Test.getParent() ||
      !Result.isVirtual())
    return false;
  const Register Predicate = definePredicate(*Producer);
  Test.eraseFromParent();
  MRI.replaceRegWith(Result, Predicate);
  return true;
}

bool KGPU::foldBranchConditions(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      Changed |= foldTruthTest(MI);
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block.terminators()))
      if (MI.getOpcode() == BRANCH)
        Changed |= fold(MI);
  return Changed;
}
