//===- RedefinedRegisters.cpp - Virtual registers with several definitions ===//

#include "CodeGen/RegAlloc/RedefinedRegisters.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

static bool isWrite(const MachineInstr &MI) {
  return MI.getOpcode() == KGPU::WRITE_REG;
}

SmallSetVector<Register, 4> KGPU::addRedefinitions(MachineFunction &MF) {
  SmallSetVector<Register, 4> Written;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      if (isWrite(MI)) {
        const Register Reg = MI.getOperand(0).getReg();
        // The greedy allocator may have added it before it fell back to the
        // global one.
        if (!MI.definesRegister(Reg))
          MI.addOperand(MachineOperand::CreateReg(Reg, /*isDef=*/true,
                                                  /*isImp=*/true));
        Written.insert(Reg);
      }
  return Written;
}

bool KGPU::isSharedByLanes(Register Reg, const MachineRegisterInfo &MRI) {
  return KGPUInstrInfo::isUniformReg(MRI, Reg) &&
         any_of(MRI.def_instructions(Reg), isWrite);
}
