//===- FreeRegisters.cpp - Registers that a path does not need ------------===//

#include "CodeGen/Late/FreeRegisters.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

bool KGPU::mayAccess(const MachineInstr &MI, MCRegister Reg,
                     RegisterAccess Kind) {
  if (MI.isDebugInstr())
    return false;
  if (MI.isCall() || MI.isInlineAsm() ||
      KGPUInstrInfo::isRelAddrInstruction(MI))
    return true;
  return any_of(MI.operands(), [&](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg() &&
           (MO.isDef() || Kind == RegisterAccess::Any) &&
           KGPURegisterInfo::areOverlappingRegs(MO.getReg(), Reg);
  });
}

bool KGPU::listsLiveRegisters(const MachineFunction &MF) {
  return none_of(MF, [](const MachineBasicBlock &Block) {
    return any_of(Block, [](const MachineInstr &MI) {
      return KGPUInstrInfo::isRelAddrWriteInstr(MI);
    });
  });
}

bool KGPU::isNeededIn(const MachineBasicBlock &Block, MCRegister Reg) {
  return Block.getParent()->getRegInfo().isReserved(Reg) ||
         any_of(Block.liveins(),
                [&](const MachineBasicBlock::RegisterMaskPair &Live) {
                  return KGPURegisterInfo::areOverlappingRegs(Live.PhysReg,
                                                              Reg);
                });
}
