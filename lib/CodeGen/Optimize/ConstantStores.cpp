//===- ConstantStores.cpp - Results of preambles together -----------------===//
//
// A preamble stores what it computes into constant registers, which have room
// for one store every other slot. One store can fill four in a row.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/ModifierWord.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

static constexpr unsigned Most = 4, FirstData = 4, CountOpNo = 8;

/// The constant register that \p MI fills alone, or 0.
static unsigned getOnlyTarget(const MachineInstr &MI) {
  if (!InstrKind(MI).is(FSTOREc, ISTOREc) ||
      MI.getOperand(CountOpNo).getImm() != 1 ||
      KGPUInstrInfo::getModifierVal(MI) != Mod::Default ||
      !MI.getOperand(FirstData).getReg().isVirtual())
    return 0;
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Target = MI.getOperand(0).getReg();
  if (Target.isPhysical())
    return Target;
  return KGPURI::getKind(MRI, Target) == KGPURI::RegConst
             ? KGPURI::getHintWord(MRI, Target)
             : 0;
}

/// \p Stores fill neighbours, in this order. \p Last stands behind the others.
static void pack(ArrayRef<MachineInstr *> Stores, MachineInstr &Last) {
  MachineFunction &MF = *Last.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  SmallVector<Register, Most> Data;
  for (unsigned I = 0; I != Stores.size(); ++I)
    Data.push_back(MRI.createVirtualRegister(&FullRCRegClass));
  KGPURI::setRegHint(MRI, Data.front(), KGPURI::RegMustVec, Data.size());
  for (unsigned I = 0; I != Stores.size(); ++I) {
    const Register From = Stores[I]->getOperand(FirstData).getReg();
    MRI.clearKillFlags(From);
    BuildMI(*Last.getParent(), Last, Last.getDebugLoc(),
            TII.get(TargetOpcode::COPY), Data[I])
        .addReg(From);
  }
  auto Packed =
      BuildMI(*Last.getParent(), Last, Last.getDebugLoc(), Last.getDesc());
  for (unsigned I = 0; I != Most; ++I)
    if (I < Stores.size())
      Packed.addDef(Stores[I]->getOperand(0).getReg());
    else
      Packed.addDef(HW_NULL0, RegState::Dead);
  for (unsigned I = 0; I != Most; ++I)
    Packed.addReg(I < Data.size() ? Data[I] : Register(HW_NULL0));
  Packed.addImm(Data.size()).addImm(Mod::Default | Mod::MultiComponent);
  for (MachineInstr *Store : Stores)
    Store->eraseFromParent();
}

static bool pack(MachineBasicBlock &Block) {
  struct Store {
    unsigned Target, Place;
    MachineInstr *MI;
  };
  SmallVector<Store, 8> Stores;
  for (MachineInstr &MI : Block)
    if (const unsigned Target = getOnlyTarget(MI))
      Stores.push_back({Target, unsigned(Stores.size()), &MI});
  // Two that fill the same register keep their order.
  llvm::stable_sort(Stores, [](const Store &A, const Store &B) {
    return A.Target < B.Target;
  });
  bool Changed = false;
  for (unsigned I = 0, Length; I != Stores.size(); I += Length) {
    SmallVector<MachineInstr *, Most> Row;
    unsigned Last = I;
    for (Length = 0; Length != Most && I + Length != Stores.size() &&
                     Stores[I + Length].Target == Stores[I].Target + Length;
         ++Length) {
      Row.push_back(Stores[I + Length].MI);
      if (Stores[I + Length].Place > Stores[Last].Place)
        Last = I + Length;
    }
    if (Length > 1) {
      pack(Row, *Stores[Last].MI);
      Changed = true;
    }
  }
  return Changed;
}

bool KGPU::packConstantStores(MachineFunction &MF) {
  const auto &Preambles = KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF)
    if (Preambles.isInPreamble(Block))
      Changed |= pack(Block);
  return Changed;
}
