//===- BusiestPlace.cpp - Where most registers are in use -----------------===//

#include "CodeGen/Pressure/BusiestPlace.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SparseBitVector.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace {
/// General registers that are in use at some place of a function. Virtual ones
/// count from the last physical one on.
class UsedRegisters {
public:
  explicit UsedRegisters(const MachineFunction &MF) : MF(&MF) {}

  void add(Register Reg) { set(Reg, true); }
  void addRead(const MachineInstr &MI);
  void setWritten(const MachineInstr &MI, bool IsUsed);
  /// From behind \p MI to its front.
  void stepOver(const MachineInstr &MI) {
    setWritten(MI, false);
    addRead(MI);
  }
  /// True if that adds some.
  bool merge(const UsedRegisters &Other) {
    const bool AddsFull = Full |= Other.Full, AddsHalf = Half |= Other.Half;
    return AddsFull || AddsHalf;
  }

  KGPU::BusiestPlace describe(const MachineInstr &MI) const;

private:
  void set(Register Reg, bool IsUsed);

  const MachineFunction *MF;
  SparseBitVector<> Full, Half;
};

class Liveness {
public:
  explicit Liveness(const MachineFunction &MF);
  UsedRegisters getOut(const MachineBasicBlock &Block) const;

private:
  std::vector<UsedRegisters> In; ///< By block number.
};
} // namespace

void UsedRegisters::set(Register Reg, bool IsUsed) {
  if (!Reg)
    return;
  const TargetRegisterClass *RC =
      Reg.isVirtual() ? MF->getRegInfo().getRegClass(Reg)
                      : KGPURegisterInfo::getPhysRegClass(Reg.asMCReg());
  if (!KGPURegisterInfo::isTempRegisterClass(RC))
    return;
  const unsigned Number =
      Reg.isVirtual() ? KGPU::NUM_TARGET_REGS + Register::virtReg2Index(Reg)
                      : unsigned(Reg);
  SparseBitVector<> &Set =
      KGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? Full : Half;
  if (IsUsed)
    Set.set(Number);
  else
    Set.reset(Number);
}

/// What a PHI node reads is in use in the block that it comes from.
void UsedRegisters::addRead(const MachineInstr &MI) {
  if (!MI.isPHI() && !MI.isDebugInstr())
    for (const MachineOperand &MO : MI.operands())
      if (MO.isReg() && MO.readsReg())
        add(MO.getReg());
}

void UsedRegisters::setWritten(const MachineInstr &MI, bool IsUsed) {
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.isDef())
      set(MO.getReg(), IsUsed);
}

/// In halves: a full register takes the room of two half ones.
static unsigned getEnd(Register Reg, const TargetRegisterInfo &TRI) {
  const unsigned Number = TRI.getEncodingValue(Reg);
  return KGPURegisterInfo::isHalfReg(Reg) ? Number + 1 : 2 * Number + 2;
}

KGPU::BusiestPlace UsedRegisters::describe(const MachineInstr &MI) const {
  const TargetRegisterInfo &TRI = *MF->getSubtarget().getRegisterInfo();
  KGPU::BusiestPlace Place{&MI, Full.count(), Half.count(), {}};
  // Calls name physical registers early.
  if (MF->getRegInfo().getNumVirtRegs())
    return Place;
  for (const SparseBitVector<> *Set : {&Full, &Half}) {
    const int Last = Set->find_last();
    if (Last > 0 && Last < KGPU::NUM_TARGET_REGS &&
        (!Place.Highest || getEnd(Last, TRI) > getEnd(Place.Highest, TRI)))
      Place.Highest = Last;
  }
  return Place;
}

UsedRegisters Liveness::getOut(const MachineBasicBlock &Block) const {
  UsedRegisters Out(*Block.getParent());
  for (const MachineBasicBlock *Next : Block.successors()) {
    Out.merge(In[Next->getNumber()]);
    for (const MachineInstr &PHI : Next->phis())
      for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2)
        if (PHI.getOperand(I + 1).getMBB() == &Block)
          Out.add(PHI.getOperand(I).getReg());
  }
  return Out;
}

Liveness::Liveness(const MachineFunction &MF)
    : In(MF.getNumBlockIDs(), UsedRegisters(MF)) {
  // Again for what the next iteration of a loop needs.
  for (bool Changes = true; Changes;) {
    Changes = false;
    for (const MachineBasicBlock *Block : post_order(&MF)) {
      UsedRegisters Now = getOut(*Block);
      for (const MachineInstr &MI : reverse(*Block))
        Now.stepOver(MI);
      Changes |= In[Block->getNumber()].merge(Now);
    }
  }
}

KGPU::BusiestPlace KGPU::findBusiestPlace(const MachineFunction &MF) {
  if (MF.empty())
    return {};
  const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
  const auto Rate = [&](const BusiestPlace &Place) {
    return std::make_pair(Place.Highest ? getEnd(Place.Highest, TRI) : 0,
                          2 * Place.Full + Place.Half);
  };
  const Liveness Live(MF);
  BusiestPlace Busiest;
  for (const MachineBasicBlock *Block : post_order(&MF)) {
    UsedRegisters Now = Live.getOut(*Block);
    for (const MachineInstr &MI : reverse(*Block)) {
      if (MI.isDebugInstr())
        continue;
      Now.setWritten(MI, true);
      const BusiestPlace Place = Now.describe(MI);
      // The first of several.
      if (Place.Full + Place.Half && Rate(Place) >= Rate(Busiest))
        Busiest = Place;
      Now.stepOver(MI);
    }
  }
  return Busiest;
}
