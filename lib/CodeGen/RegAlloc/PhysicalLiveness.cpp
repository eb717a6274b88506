//===- PhysicalLiveness.cpp - Compute kill flags, dead flags and live-ins -===//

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
  bool isTracked(const MachineOperand &MO) const {
    return MO.isReg() && MO.getReg().isPhysical() &&
           MO.getReg() < KGPU::XC0_0 && Tracked.test(MO.getReg());
  }
  bool isLive(MCRegister Reg) const;
  void define(MCRegister Reg);
  void walk(MachineBasicBlock &MBB, bool SetsFlags);
  void findLiveIns();

  MachineFunction &MF;
  const KGPUTargetMachine &TM;
  BitVector Live, Tracked;
};
} // namespace

// Constant registers have higher numbers than all others.
PhysicalLiveness::PhysicalLiveness(MachineFunction &MF)
    : MF(MF), TM(KGPUTargetMachine::get(MF)), Live(KGPU::XC0_0),
      Tracked(KGPU::XC0_0) {
  for (unsigned Reg = 1; Reg < KGPU::XC0_0; ++Reg)
    if (const TargetRegisterClass *RC = KGPURegisterInfo::getPhysRegClass(Reg))
      if (KGPURegisterInfo::isTempRegisterClass(RC) ||
          KGPURegisterInfo::isUGPRRegisterClass(RC) ||
          KGPURegisterInfo::isPredRegisterClass(RC))
        Tracked.set(Reg);
}

bool PhysicalLiveness::isLive(MCRegister Reg) const {
  return Live.test(Reg) || any_of(KGPURegisterInfo::getRegAliasSet(TM, Reg),
                                  [&](KGPURegisterInfo::RegAlias Alias) {
                                    return Live.test(Alias.Reg);
                                  });
}

/// If a live full register contains \p Reg, its other half remains live.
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
  for (const MachineBasicBlock *Succ : MBB.successors())
    for (const auto &In : Succ->liveins())
      if (In.PhysReg < KGPU::XC0_0)
        Live.set(In.PhysReg);
  for (MachineInstr &MI : reverse(MBB)) {
    if (MI.isDebugInstr())
      continue;
    for (MachineOperand &MO : MI.operands()) {
      if (MO.isRegMask())
        for (unsigned Reg : Tracked.set_bits())
          if (Live.test(Reg) && MO.clobbersPhysReg(Reg))
            Live.reset(Reg);
      if (SetsFlags && isTracked(MO) && MO.isDef())
        MO.setIsDead(!isLive(MO.getReg()));
    }
    for (const MachineOperand &MO : MI.operands())
      if (isTracked(MO) && MO.isDef())
        define(MO.getReg());
    // If an instruction reads a register twice, the first operand kills it.
    for (MachineOperand &MO : MI.operands()) {
      if (!isTracked(MO) || !MO.isUse())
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
  // The function's own live-ins are kept even if they are dead.
  const std::vector<MachineBasicBlock::RegisterMaskPair> FunctionLiveIns(
      MF.front().livein_begin(), MF.front().livein_end());
  findLiveIns();
  // Flags are only correct once the live-ins of all blocks are complete.
  for (MachineBasicBlock &MBB : MF)
    walk(MBB, /*SetsFlags=*/true);
  for (const MachineBasicBlock::RegisterMaskPair &In : FunctionLiveIns)
    MF.front().addLiveIn(In);
  for (MachineBasicBlock &MBB : MF)
    MBB.sortUniqueLiveIns();
}

void KGPU::computePhysicalLiveness(MachineFunction &MF) {
  PhysicalLiveness(MF).run();
}
