//===- VirtualLiveness.cpp - LiveVariables for virtual registers only -----===//
//
// Finds the last uses of virtual registers (kill flags), which PHI elimination
// and the two-address pass need. Replaces LLVM's LiveVariables, which also
// handles physical registers, and visits the GPU's thousands of them for each
// block.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/LiveVariables.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

// These members are private, but an explicit instantiation may name them.
template <auto RegisterInfo, auto TargetInfo> struct LivenessContext {
  friend void setContext(LiveVariables &Liveness, MachineFunction &MF) {
    Liveness.*RegisterInfo = &MF.getRegInfo();
    Liveness.*TargetInfo = MF.getSubtarget().getRegisterInfo();
  }
};
template struct LivenessContext<&LiveVariables::MRI, &LiveVariables::TRI>;
void setContext(LiveVariables &Liveness, MachineFunction &MF);

namespace {
class VirtualLiveness : public LiveVariables {
public:
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  void visitUses(MachineInstr &MI);
  void visitDefinitions(MachineInstr &MI);
  void markLastUses(const MachineFunction &MF);
};
} // namespace

FunctionPass *llvm::createVirtualLivenessPass() { return new VirtualLiveness; }

void VirtualLiveness::visitUses(MachineInstr &MI) {
  for (MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.isUse() && MO.getReg().isVirtual()) {
      MO.setIsKill(false);
      if (MO.readsReg())
        HandleVirtRegUse(MO.getReg(), MI.getParent(), MI);
    }
}

void VirtualLiveness::visitDefinitions(MachineInstr &MI) {
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.isDef() && MO.getReg().isVirtual())
      HandleVirtRegDef(MO.getReg(), MI);
}

bool VirtualLiveness::runOnMachineFunction(MachineFunction &MF) {
  setContext(*this, MF);
  const MachineRegisterInfo &MRI = MF.getRegInfo();

  // Operands of PHIs, by the number of their incoming block.
  std::vector<SmallVector<Register, 4>> PhiOperands(MF.getNumBlockIDs());
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &Phi : MBB.phis())
      for (unsigned I = 1; I != Phi.getNumOperands(); I += 2)
        if (Phi.getOperand(I).readsReg())
          PhiOperands[Phi.getOperand(I + 1).getMBB()->getNumber()].push_back(
              Phi.getOperand(I).getReg());

  // Visits definitions before their uses.
  for (MachineBasicBlock *MBB : depth_first(&MF)) {
    for (MachineInstr &MI : *MBB) {
      if (MI.isDebugOrPseudoInstr())
        continue;
      if (!MI.isPHI())
        visitUses(MI);
      visitDefinitions(MI);
    }
    for (Register Reg : PhiOperands[MBB->getNumber()])
      MarkVirtRegAliveInBlock(getVarInfo(Reg), MRI.getVRegDef(Reg)->getParent(),
                              MBB);
  }
  markLastUses(MF);
  return false;
}

void VirtualLiveness::markLastUses(const MachineFunction &MF) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  const TargetRegisterInfo *TRI = MF.getSubtarget().getRegisterInfo();
  for (unsigned I = 0, E = MRI.getNumVirtRegs(); I != E; ++I) {
    const Register Reg = Register::index2VirtReg(I);
    for (MachineInstr *Last : getVarInfo(Reg).Kills)
      if (Last == MRI.getVRegDef(Reg))
        Last->addRegisterDead(Reg, TRI);
      else
        Last->addRegisterKilled(Reg, TRI);
  }
}
