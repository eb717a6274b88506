//===- ConstantStores.cpp - Combine stores to constant registers ----------===//
//
// A preamble stores its results in constant registers. One store can write up
// to four consecutive registers:
//
//     $xc4_0 = ISTOREc %0
//     $xc4_1 = ISTOREc %1   =>   $xc4_0, $xc4_1 = ISTOREc %0, %1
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

static constexpr unsigned MaxStores = 4, FirstDataOpNo = 4, CountOpNo = 8;

/// Returns the constant register that \p MI writes, or 0 if it isn't a store
/// of a single register.
static unsigned getSingleTarget(const MachineInstr &MI) {
  if (!InstrKind(MI).is(FSTOREc, ISTOREc) ||
      MI.getOperand(CountOpNo).getImm() != 1 ||
      KGPUInstrInfo::getModifierVal(MI) != Mod::Default ||
      !MI.getOperand(FirstDataOpNo).getReg().isVirtual())
    return 0;
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  const Register Target = MI.getOperand(0).getReg();
  if (Target.isPhysical())
    return Target;
  return KGPURI::getKind(MRI, Target) == KGPURI::RegConst
             ? KGPURI::getHintWord(MRI, Target)
             : 0;
}

/// Replaces \p Stores, whose registers are consecutive in this order, with one
/// store. \p Last is the last of them in program order.
static void pack(ArrayRef<MachineInstr *> Stores, MachineInstr &Last) {
  MachineFunction &MF = *Last.getMF();
  MachineRegisterInfo &MRI = MF.getRegInfo();
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  SmallVector<Register, MaxStores> Data;
  for (unsigned I = 0; I != Stores.size(); ++I)
    Data.push_back(MRI.createVirtualRegister(&FullRCRegClass));
  KGPURI::setRegHint(MRI, Data.front(), KGPURI::RegMustVec, Data.size());
  for (unsigned I = 0; I != Stores.size(); ++I) {
    const Register From = Stores[I]->getOperand(FirstDataOpNo).getReg();
    MRI.clearKillFlags(From);
    BuildMI(*Last.getParent(), Last, Last.getDebugLoc(),
            TII.get(TargetOpcode::COPY), Data[I])
        .addReg(From);
  }
  auto Packed =
      BuildMI(*Last.getParent(), Last, Last.getDebugLoc(), Last.getDesc());
  for (unsigned I = 0; I != MaxStores; ++I)
    if (I < Stores.size())
      Packed.addDef(Stores[I]->getOperand(0).getReg());
    else
      Packed.addDef(HW_NULL0, RegState::Dead);
  for (unsigned I = 0; I != MaxStores; ++I)
    Packed.addReg(I < Data.size() ? Data[I] : Register(HW_NULL0));
  Packed.addImm(Data.size()).addImm(Mod::Default | Mod::MultiComponent);
  for (MachineInstr *Store : Stores)
    Store->eraseFromParent();
}

static bool pack(MachineBasicBlock &Block) {
  struct Store {
    unsigned Target, Order;
    MachineInstr *MI;
  };
  SmallVector<Store, 8> Stores;
  for (MachineInstr &MI : Block)
    if (const unsigned Target = getSingleTarget(MI))
      Stores.push_back({Target, unsigned(Stores.size()), &MI});
  // Stable: of several stores to a register, only the last one may move.
  llvm::stable_sort(Stores, [](const Store &A, const Store &B) {
    return A.Target < B.Target;
  });
  const auto IsOverwritten = [&](unsigned I) {
    return I + 1 != Stores.size() && Stores[I].Target == Stores[I + 1].Target;
  };
  bool Changed = false;
  for (unsigned I = 0, Length; I != Stores.size(); I += std::max(Length, 1u)) {
    SmallVector<MachineInstr *, MaxStores> Group;
    unsigned Last = I;
    for (Length = 0; Length != MaxStores && I + Length != Stores.size() &&
                     Stores[I + Length].Target == Stores[I].Target + Length &&
                     !IsOverwritten(I + Length);
         ++Length) {
      Group.push_back(Stores[I + Length].MI);
      if (Stores[I + Length].Order > Stores[Last].Order)
        Last = I + Length;
    }
    if (Length > 1) {
      pack(Group, *Stores[Last].MI);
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
