//===- KGPUFrameIndex.cpp - Replace frame indexes with addresses ----------===//
//
// Replaces the frame index in an instruction, which refers to an object on the
// stack, with the stack pointer and an offset. An offset that the instruction
// can't encode is moved to a register first.
//
// The stack grows up, and the stack pointer is the end of the frame. So objects
// have negative offsets from it, except in functions that keep the stack
// pointer of their caller, which is the start of the frame.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/Instr/ALUImmediates.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

/// Bits of the signed offset that memory instructions add to an address.
static constexpr unsigned MemOffsetBits = 13;

/// Adds \p Amount to the stack pointer before \p I, without another register.
static void moveStackPointer(MachineBasicBlock &MBB,
                             MachineBasicBlock::iterator I, const DebugLoc &DL,
                             int64_t Amount) {
  constexpr int64_t MaxStep = 1023; // The largest immediate.
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  while (Amount) {
    const int64_t Step = std::clamp(Amount, -MaxStep, MaxStep);
    BuildMI(MBB, I, DL, TII.get(KGPU::IADDri), KGPU::HW_SP)
        .addReg(KGPU::HW_SP)
        .addImm(Step)
        .addImm(Mod::Default);
    Amount -= Step;
  }
}

void KGPURegisterInfo::eliminateFrameIndex(MachineBasicBlock::iterator MI,
                                           int SPAdj, unsigned FIOperand,
                                           RegScavenger *RS) const {
  MachineBasicBlock &MBB = *MI->getParent();
  const MachineFrameInfo &MFI = MBB.getParent()->getFrameInfo();
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  const Register SP = KGPU::HW_SP;
  MachineOperand &Base = MI->getOperand(FIOperand);
  MachineOperand &Offset = MI->getOperand(FIOperand + 1);
  const bool KeepsSP =
      KGPUFrameLowering::keepsCallerStackPointer(*MBB.getParent());
  const int64_t FromSP = MFI.getObjectOffset(Base.getIndex()) +
                         Offset.getImm() -
                         (KeepsSP ? 0 : int64_t(MFI.getStackSize()));
  if (!isInt<32>(FromSP)) {
    const Function &F = MBB.getParent()->getFunction();
    F.getContext().emitError("Function '" + F.getName() + "' needs " +
                             Twine(MFI.getStackSize()) +
                             " bytes of private memory");
    KCLC_UNREACHABLE("No offset reaches that far");
  }

  auto LoadOffset = [&](Register Into) {
    BuildMI(MBB, MI, MI->getDebugLoc(), TII.get(KGPU::IMOVri), Into)
        .addImm(FromSP)
        .addImm(0);
  };

  if (MI->mayLoadOrStore()) {
    if (isInt<MemOffsetBits>(FromSP)) {
      Base.ChangeToRegister(SP, /*isDef=*/false);
      Offset.setImm(FromSP);
      return;
    }
    // The scratch register is in use if the instruction stores it, which spills
    // of predicates do.
    if (MI->readsRegister(KGPU::HW_TREG32)) {
      const int64_t Nearest =
          FromSP < 0 ? minIntN(MemOffsetBits) : int64_t(maxIntN(MemOffsetBits));
      Base.ChangeToRegister(SP, /*isDef=*/false);
      Offset.setImm(Nearest);
      moveStackPointer(MBB, MI, MI->getDebugLoc(), FromSP - Nearest);
      moveStackPointer(MBB, std::next(MI), MI->getDebugLoc(), Nearest - FromSP);
      return;
    }
    const Register Scratch = KGPU::HW_TREG32;
    LoadOffset(Scratch);
    BuildMI(MBB, MI, MI->getDebugLoc(), TII.get(KGPU::IADDrr), Scratch)
        .addReg(Scratch, RegState::Kill)
        .addReg(SP)
        .addImm(0);
    Base.ChangeToRegister(Scratch, /*isDef=*/false, /*isImp=*/false,
                          /*isKill=*/true);
    Offset.setImm(0);
    return;
  }

  KCLC_ASSERT(MI->getOpcode() == KGPU::IADDri &&
              "Only ALU2 and load/store instructions can have frame index");
  Base.ChangeToRegister(SP, /*isDef=*/false);
  if (KGPU::isLegalImmediate(*MI, FromSP)) {
    Offset.setImm(FromSP);
    return;
  }
  // The result register is free until the instruction writes it.
  Register Dst = MI->getOperand(0).getReg();
  Register Scratch = Dst == SP ? Register(KGPU::HW_TREG32) : Dst;
  LoadOffset(Scratch);
  MI->setDesc(TII.get(KGPU::IADDrr));
  Offset.ChangeToRegister(Scratch, /*isDef=*/false, /*isImp=*/false,
                          /*isKill=*/true);
}
