//===- PhysicalLiveness.cpp - Which physical registers live where ---------===//

#include "CodeGen/RegAlloc/PhysicalLiveness.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/PostOrderIterator.h"

using namespace llvm;

namespace {
class PhysicalLiveness {
public:
  explicit PhysicalLiveness(MachineFunction &MF);
  void run();

private:
  bool follows(const MachineOperand &MO) const {
    return MO.isReg() && MO.getReg().isPhysical() &&
           MO.getReg() < KGPU::XC0_0 && Followed.test(MO.getReg());
  }
  bool isLive(MCRegister Reg) const;
  void define(MCRegister Reg);
  void walk(MachineBasicBlock &MBB, bool SetsFlags);
  void findLiveIns();

  MachineFunction &MF;
  const KGPUTargetMachine &TM;
  BitVector Live, Followed;
};
} // namespace

// Constant registers come behind all others.
PhysicalLiveness::PhysicalLiveness(MachineFunction &MF)
    : MF(MF), TM(KGPUTargetMachine::get(MF)), Live(KGPU::XC0_0),
      Followed(KGPU::XC0_0) {
  for (unsigned Reg = 1; Reg < KGPU::XC0_0; ++Reg)
    if (const TargetRegisterClass *RC = KGPURegisterInfo::getPhysRegClass(Reg))
      if (KGPURegisterInfo::isTempRegisterClass(RC) ||
          KGPURegisterInfo::isUGPRRegisterClass(RC) ||
          KGPURegisterInfo::isPredRegisterClass(RC))
        Followed.set(Reg);
}

bool PhysicalLiveness::isLive(MCRegister Reg) const {
  return Live.test(Reg) || any_of(KGPURegisterInfo::getRegAliasSet(TM, Reg),
                                  [&](KGPURegisterInfo::RegAlias Alias) {
                                    return Live.test(Alias.Reg);
                                  });
}

/// Whoever reads the full register around a written half still wants the other.
void PhysicalLiveness::define(MCRegister Reg) {
  Live.reset(Reg);
  for (KGPURegisterInfo::RegAlias Alias :
       KGPURegisterInfo::getRegAliasSet(TM, Reg)) {
    const bool WasLive = Live.test(Alias.Reg);
    Live.reset(Alias.Reg);
    if (!WasLive || Alias.Mask == KGPURegisterInfo::RegAlias::NotAPart)
      continue;
    for (KGPURegisterInfo::RegAlias Half :
         KGPURegisterInfo::getRegAliasSet(TM, Alias.Reg))
      if (Half.Reg != Reg)
        Live.set(Half.Reg);
  }
}

void PhysicalLiveness::walk(MachineBasicBlock &MBB, bool SetsFlags) {
  Live.reset();
  for (const MachineBasicBlock *Next : MBB.successors())
    for (const auto &In : Next->liveins())
      if (In.PhysReg < KGPU::XC0_0)
        Live.set(In.PhysReg);
  for (MachineInstr &MI : reverse(MBB)) {
    if (MI.isDebugInstr())
      continue;
    for (MachineOperand &MO : MI.operands()) {
      if (MO.isRegMask())
        for (unsigned Reg : Followed.set_bits())
          if (Live.test(Reg) && MO.clobbersPhysReg(Reg))
            Live.reset(Reg);
      if (SetsFlags && follows(MO) && MO.isDef())
        MO.setIsDead(!isLive(MO.getReg()));
    }
    for (const MachineOperand &MO : MI.operands())
      if (follows(MO) && MO.isDef())
        define(MO.getReg());
    // A register that is read twice ends with the first operand.
    for (MachineOperand &MO : MI.operands()) {
      if (!follows(MO) || !MO.isUse())
        continue;
      if (SetsFlags)
        MO.setIsKill(!MO.isUndef() && !isLive(MO.getReg()));
      if (!MO.isUndef())
        Live.set(MO.getReg());
    }
  }
}

void PhysicalLiveness::findLiveIns() {
  for (MachineBasicBlock &MBB : MF)
    MBB.clearLiveIns();
  for (bool Changed = true; Changed;) {
    Changed = false;
    for (MachineBasicBlock *MBB : post_order(&MF)) {
      walk(*MBB, /*SetsFlags=*/false);
      if (Live.count() == size(MBB->liveins()))
        continue;
      MBB->clearLiveIns();
      for (unsigned Reg : Live.set_bits())
        MBB->addLiveIn(MCRegister(Reg));
      Changed = true;
    }
  }
}

void PhysicalLiveness::run() {
  // A function keeps its own, whether it reads them or not.
  const std::vector<MachineBasicBlock::RegisterMaskPair> Inputs(
      MF.front().livein_begin(), MF.front().livein_end());
  findLiveIns();
  // Only the last round knows what is dead.
  for (MachineBasicBlock &MBB : MF)
    walk(MBB, /*SetsFlags=*/true);
  for (const MachineBasicBlock::RegisterMaskPair &In : Inputs)
    MF.front().addLiveIn(In);
  for (MachineBasicBlock &MBB : MF)
    MBB.sortUniqueLiveIns();
}

void KGPU::computePhysicalLiveness(MachineFunction &MF) {
  PhysicalLiveness(MF).run();
}
