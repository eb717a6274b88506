//===- ConstRegAlloc.cpp - Assign physical constant registers -------------===//
//
// The driver, for example, writes uniform data to certain constant registers.
// Instruction selection uses virtual registers for some of these; the physical
// one is in the register's hint or in the record of the global. This pass
// replaces them.
//
// Some operands can't be constant registers, and some instructions can read
// only a single constant register. The other operands are copied to general
// registers.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class ConstRegAlloc : public MachineFunctionPass {
public:
  static char ID;
  ConstRegAlloc() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char ConstRegAlloc::ID = 0;
INITIALIZE_PASS(ConstRegAlloc, "kgpu-const-reg-alloc",
                "Const Register Allocation for KGPU ", false, false)

FunctionPass *llvm::createKGPUConstRegAlloc() { return new ConstRegAlloc; }

static MCRegister findPhysReg(const KGPUTargetMachine &TM,
                              const MachineRegisterInfo &MRI, Register Reg) {
  if (KGPURI::getKind(MRI, Reg) == KGPURI::RegConst)
    return KGPURI::getHintWord(MRI, Reg);
  KGPU::KGPUGregInfo Info;
  if (TM.Globals.getGregInfofromGregMapWithVR(Reg, Info))
    return Info.BasePhysReg;
  return 0;
}

/// Whether operand \p OpNo is the base of relative addressing, which may be a
/// constant register in any case.
static bool isIndexedBase(const MachineInstr &MI, unsigned OpNo) {
  return OpNo + 1 < MI.getNumOperands() && MI.getOperand(OpNo + 1).isReg() &&
         MI.getOperand(OpNo + 1).getReg() == KGPU::HW_A0;
}

static bool copyUnsupportedConstants(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  MachineRegisterInfo &MRI = MBB.getParent()->getRegInfo();
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  bool Changed = false;
  for (unsigned I = 0, E = MI.getNumExplicitOperands(); I < E; ++I) {
    MachineOperand &MO = MI.getOperand(I);
    if (!MO.isReg() || !MO.isUse() || !MO.getReg().isPhysical())
      continue;
    const TargetRegisterClass *RC =
        KGPURegisterInfo::getPhysRegClass(MO.getReg());
    if (!KGPURegisterInfo::isConstRegisterClass(RC) || isIndexedBase(MI, I) ||
        KGPUInstrInfo::isOpdConstAllowed(MI, I))
      continue;
    Register Copy = MRI.createVirtualRegister(RC == &KGPU::FullCCRegClass
                                                  ? &KGPU::FullRCRegClass
                                                  : &KGPU::HalfRCRegClass);
    BuildMI(MBB, MI, MI.getDebugLoc(), TII.get(TargetOpcode::COPY), Copy)
        .addReg(MO.getReg());
    MO.setReg(Copy);
    Changed = true;
  }
  return Changed;
}

bool ConstRegAlloc::runOnMachineFunction(MachineFunction &MF) {
  KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  MachineRegisterInfo &MRI = MF.getRegInfo();
  bool Changed = false;
  for (unsigned I = 0; I < MRI.getNumVirtRegs(); ++I) {
    Register Reg = Register::index2VirtReg(I);
    if (MRI.reg_empty(Reg) || !KGPUInstrInfo::isConstReg(MRI, Reg))
      continue;
    MCRegister Phys = findPhysReg(TM, MRI, Reg);
    KCLC_ASSERT(Phys && KGPURegisterInfo::isConstReg(Phys) &&
                "a constant register without a place");
    // The definition only marks that the value is available from the start.
    for (MachineInstr &Def : make_early_inc_range(MRI.def_instructions(Reg)))
      if (KGPUInstrInfo::isFakeMove(Def))
        Def.eraseFromParent();
    TM.Globals.addBasePhysRegtoGregMap(Reg, Phys);
    MRI.replaceRegWith(Reg, Phys);
    Changed = true;
  }
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (!KGPUInstrInfo::isFakeInstruction(MI) && !MI.isInlineAsm())
        Changed |= copyUnsupportedConstants(MI);
  return Changed;
}
