//===- ExtendedUses.cpp - Implicit uses of relative addressing ------------===//

#include "CodeGen/RegAlloc/ExtendedUses.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/LiveIntervals.h"

using namespace llvm;

using Instructions = SmallSetVector<MachineInstr *, 8>;

static void addUses(MachineInstr &User, ArrayRef<Register> Regs) {
  for (Register Reg : Regs)
    if (Reg && !User.readsRegister(Reg))
      User.addOperand(MachineOperand::CreateReg(Reg, /*isDef=*/false,
                                                /*isImp=*/true));
}

void KGPU::replaceExtendedUses(ArrayRef<Register> Vector,
                               MachineRegisterInfo &MRI,
                               LiveIntervals *Intervals) {
  Instructions Markers, Users;
  for (Register Member : Vector)
    if (Member)
      for (MachineInstr &MI : MRI.use_nodbg_instructions(Member)) {
        if (KGPUInstrInfo::isExtendRegUseInstruction(MI))
          Markers.insert(&MI);
        else if (KGPUInstrInfo::isRelAddrInstruction(MI))
          Users.insert(&MI);
      }
  if (Markers.empty())
    return;
  for (MachineInstr *MI : Users)
    addUses(*MI, Vector);
  for (MachineInstr *Marker : Markers) {
    if (Intervals)
      Intervals->RemoveMachineInstrFromMaps(*Marker);
    Marker->eraseFromParent();
  }
}

/// Whether \p MI reads one of several registers by relative addressing, and
/// \p Reg is one of them.
static bool mayAccess(const MachineInstr &MI, Register Reg) {
  const unsigned Count =
      Mod::RelAddrRange.get(KGPUInstrInfo::getModifierVal(MI));
  return KGPUInstrInfo::isRelAddrInstruction(MI) &&
         any_of(MI.explicit_uses(), [&](const MachineOperand &MO) {
           return MO.isReg() && Reg >= MO.getReg() && Reg < MO.getReg() + Count;
         });
}

void KGPU::replaceExtendedUse(MachineInstr &Marker) {
  // Long tuples have a marker for every four registers.
  const Register First = Marker.getOperand(0).getReg();
  MachineInstr *User = Marker.getPrevNode();
  while (User && !mayAccess(*User, First))
    User = User->modifiesRegister(First) ? nullptr : User->getPrevNode();
  for (const MachineOperand &MO : Marker.explicit_uses())
    if (User && MO.isReg() && !User->readsRegister(MO.getReg()))
      User->addOperand(MachineOperand::CreateReg(
          MO.getReg(), /*isDef=*/false, /*isImp=*/true, /*isKill=*/false,
          /*isDead=*/false, MO.isUndef()));
  Marker.eraseFromParent();
}
