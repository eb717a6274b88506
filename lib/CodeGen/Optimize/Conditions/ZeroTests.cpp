//===- ZeroTests.cpp - Logical results compared with 0 --------------------===//
//
// Predicates are true for every number but 0, so the comparison behind a
// logical operation costs a slot and a wait for nothing.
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

/// Whether \p MI only asks if a number is 0, or if it is not.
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
  // Functions don't keep predicates.
  if (!Predicate.isVirtual() || !Logical ||
      Logical->getParent() != Test.getParent() ||
      !canWritePredicate(*Logical) || !MRI.hasOneNonDBGUse(Tested) ||
      any_of(make_range(Logical->getIterator(), Test.getIterator()),
             [](const MachineInstr &MI) { return MI.isCall(); }))
    return false;
  uint64_t Word = KGPUInstrInfo::getModifierVal(*Logical);
  Mod::PredicateResult.set(Word, 1);
  // Saturation inverts a predicate.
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
