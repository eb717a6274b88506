//===- KGPURegisterInfo.cpp - Questions about registers
//--------------------===//

#include "CodeGen/Target/KGPURegisterInfo.h"
#include "CodeGen/Target/KGPUFrameLowering.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

#define GET_REGINFO_TARGET_DESC
#include "KGPU-register-info.inc"

using namespace llvm;

const MCPhysReg *
KGPURegisterInfo::getCalleeSavedRegs(const MachineFunction *) const {
  static const MCPhysReg None[] = {0};
  return None;
}

bool KGPURegisterInfo::isConstantPhysReg(MCRegister Reg) const {
  return KGPU::FullCCRegClass.contains(Reg) ||
         KGPU::HalfCCRegClass.contains(Reg);
}

BitVector KGPURegisterInfo::getReservedRegs(const MachineFunction &) const {
  BitVector Reserved(getNumRegs());
  Reserved.set(KGPU::C0_0, KGPU::HC0_3 + 1);
  Reserved.set(KGPU::HW_A0, KGPU::HW_WIID + 1);
  Reserved.set(KGPU::XC0_0, getNumRegs());
  return Reserved;
}

void KGPURegisterInfo::eliminateFrameIndex(MachineBasicBlock::iterator MI, int,
                                           unsigned FIOperand,
                                           RegScavenger *) const {
  MachineOperand &Base = MI->getOperand(FIOperand);
  MachineOperand &Offset = MI->getOperand(FIOperand + 1);
  Offset.setImm(Offset.getImm() +
                MI->getMF()->getFrameInfo().getObjectOffset(Base.getIndex()));
  Base.ChangeToRegister(KGPU::HW_SP, /*isDef=*/false);
}
