//===- ExtendedUses.cpp - Readers of more registers than they name --------===//

#include "CodeGen/RegAlloc/ExtendedUses.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/LiveIntervals.h"

using namespace llvm;

using Instructions = SmallSetVector<MachineInstr *, 8>;

static void addUses(MachineInstr &Reader, ArrayRef<Register> Regs) {
  for (Register Reg : Regs)
    if (Reg && !Reader.readsRegister(Reg))
      Reader.addOperand(MachineOperand::CreateReg(Reg, /*isDef=*/false,
                                                  /*isImp=*/true));
}

void KGPU::nameExtendedUses(ArrayRef<Register> Vector, MachineRegisterInfo &MRI,
                            LiveIntervals *Intervals) {
  Instructions Notes, ReadElements;
  for (Register Member : Vector)
    if (Member)
      for (MachineInstr &MI : MRI.use_nodbg_instructions(Member)) {
        if (KGPUInstrInfo::isExtendRegUseInstruction(MI))
          Notes.insert(&MI);
        else if (KGPUInstrInfo::isRelAddrInstruction(MI))
          ReadElements.insert(&MI);
      }
  if (Notes.empty())
    return;
  for (MachineInstr *MI : ReadElements)
    addUses(*MI, Vector);
  for (MachineInstr *Note : Notes) {
    if (Intervals)
      Intervals->RemoveMachineInstrFromMaps(*Note);
    Note->eraseFromParent();
  }
}

/// Whether \p MI picks one of several registers, \p Reg among them.
static bool mayPick(const MachineInstr &MI, Register Reg) {
  const unsigned Count =
      Mod::RelAddrRange.get(KGPUInstrInfo::getModifierVal(MI));
  return KGPUInstrInfo::isRelAddrInstruction(MI) &&
         any_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
           return MO.isReg() && Reg >= MO.getReg() && Reg < MO.getReg() + Count;
         });
}

void KGPU::nameExtendedUse(MachineInstr &Note) {
  // Of a long vector, each note names four registers.
  const Register First = Note.getOperand(0).getReg();
  MachineInstr *Reader = Note.getPrevNode();
  while (Reader && !mayPick(*Reader, First))
    Reader = Reader->modifiesRegister(First) ? nullptr : Reader->getPrevNode();
  for (const MachineOperand &MO : Note.explicit_uses())
    if (Reader && MO.isReg() && !Reader->readsRegister(MO.getReg()))
      Reader->addOperand(MachineOperand::CreateReg(
          MO.getReg(), /*isDef=*/false, /*isImp=*/true, /*isKill=*/false,
          /*isDead=*/false, MO.isUndef()));
  Note.eraseFromParent();
}
