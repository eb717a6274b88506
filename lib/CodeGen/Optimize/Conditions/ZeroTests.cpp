//===- ZeroTests.cpp - Fold comparisons with 0 into logical operations ----===//
//
// An integer that is written to a predicate register is true unless it is 0. So
// a logical operation can write the predicate itself, and the branch needn't
// wait for a comparison. "x == 0" inverts the predicate.
//
//   %x = ANDri %a, 6                    %p = ANDri %a, 6
//   %p = ICMP32ri %x, 0, not equal  =>  BRANCH %p, %bb.2
//   BRANCH %p, %bb.2
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Target/Instr/Classes/ALUInstrInfo.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Whether \p MI defines a predicate as "x == 0" or "x != 0".
static bool isZeroTest(const MachineInstr &MI) {
  if (!InstrKind(MI).is(ICMP32ri, UCMP32ri, ICMP16ri, UCMP16ri) ||
      KGPUInstrInfo::getModifierVal(MI) !=
          (Mod::Default | Mod::PredicateResult) ||
      !MI.getOperand(1).isReg() || !MI.getOperand(2).isImm() ||
      MI.getOperand(2).getImm() != 0)
    return false;
  const int64_t Mode = MI.getOperand(3).getImm();
  return Mode == CMP_EQ || Mode == CMP_NE;
}

static bool canWritePredicate(const MachineInstr &MI) {
  const uint64_t Word = KGPUInstrInfo::getModifierVal(MI);
  return ALU2InstrInfo::isLogicalInstruction(MI) &&
         !KGPUInstrInfo::isRelAddrInstruction(MI) && !Mod::Sat.get(Word) &&
         !Mod::DestConvert.get(Word);
}

static bool fold(MachineInstr &Test) {
  MachineRegisterInfo &MRI = Test.getMF()->getRegInfo();
  if (!isZeroTest(Test))
    return false;
  const Register Tested = Test.getOperand(1).getReg(),
                 Predicate = Test.getOperand(0).getReg();
  MachineInstr *Logical = Tested.isVirtual() ? MRI.getVRegDef(Tested) : nullptr;
  // Calls clobber predicate registers.
  if (!Predicate.isVirtual() || !Logical ||
      Logical->getParent() != Test.getParent() ||
      !canWritePredicate(*Logical) || !MRI.hasOneNonDBGUse(Tested) ||
      any_of(make_range(Logical->getIterator(), Test.getIterator()),
             [](const MachineInstr &MI) { return MI.isCall(); }))
    return false;
  uint64_t Word = KGPUInstrInfo::getModifierVal(*Logical);
  Mod::PredicateResult.set(Word, 1);
  // For a predicate, the saturation bit means that it is inverted.
  Mod::Sat.set(Word, Test.getOperand(3).getImm() == CMP_EQ);
  MRI.markUsesInDebugValueAsUndef(Tested);
  Test.eraseFromParent();
  Logical->getOperand(0).setReg(Predicate);
  KGPUInstrInfo::setModifierVal(*Logical, Word);
  return true;
}

bool KGPU::foldZeroTests(MachineFunction &MF) {
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : make_early_inc_range(Block))
      Changed |= fold(MI);
  return Changed;
}
