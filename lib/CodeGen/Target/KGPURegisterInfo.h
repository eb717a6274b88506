//===- KGPURegisterInfo.h - Questions about registers -----------*- C++ -*-===//
//
// Every register is one component of 32 bits or less; none contains another.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_KGPUREGISTERINFO_H
#define KCLC_CODEGEN_TARGET_KGPUREGISTERINFO_H

#include "CodeGen/Target/KGPUTargetDesc.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"

#define GET_REGINFO_HEADER
#include "KGPU-register-info.inc"

namespace llvm {

class KGPURegisterInfo : public KGPUGenRegisterInfo {
public:
  KGPURegisterInfo() : KGPUGenRegisterInfo(KGPU::HW_WIID) {}

  const MCPhysReg *getCalleeSavedRegs(const MachineFunction *) const override;
  BitVector getReservedRegs(const MachineFunction &MF) const override;
  bool isConstantPhysReg(MCRegister Reg) const override;
  Register getFrameRegister(const MachineFunction &) const override {
    return KGPU::HW_SP;
  }
  void eliminateFrameIndex(MachineBasicBlock::iterator MI, int SPAdj,
                           unsigned FIOperand, RegScavenger *RS) const override;
};

} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_KGPUREGISTERINFO_H
