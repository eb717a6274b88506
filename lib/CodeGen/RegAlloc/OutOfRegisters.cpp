//===- OutOfRegisters.cpp - Report that registers ran out -----------------===//

#include "CodeGen/RegAlloc/OutOfRegisters.h"
#include "CodeGen/Target/InlineAssembly.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

// Turns a failed allocation into an error and leaves a function that later passes can process. The
// error goes to the first inline assembly found among the instructions that mention the register,
// or else into the compile status.
static void report(MachineFunction &MF, Register Reg) {
  for (const MachineInstr &MI : MF.getRegInfo().reg_instructions(Reg))
    if (MI.isInlineAsm())
      return KGPU::reportInAssembly(
          MI, "ran out of registers during register allocation");
  KGPUTargetMachine::get(MF).setCompileStatus(LLC_OutOfRegisters);
}

void KGPU::reportOutOfRegisters(MachineFunction &MF, Register Reg) {
  report(MF, Reg);
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (!MI.isTerminator()) {
        MI.eraseFromParent();
        continue;
      }
      for (MachineOperand &MO : MI.operands())
        if (MO.isReg() && MO.getReg().isVirtual()) {
          // The defining instructions may be gone, so any register of the class will do, and uses
          // are marked undefined.
          MO.setReg(MRI.getRegClass(MO.getReg())->getRegister(0));
          if (MO.isUse())
            MO.setIsUndef();
        }
    }
}
