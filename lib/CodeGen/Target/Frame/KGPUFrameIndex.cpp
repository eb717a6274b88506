//===- KGPUFrameIndex.cpp - Addresses of stack slots ----------------------===//
//
// The stack grows up and the stack pointer stands behind the frame, so objects
// lie at negative offsets from it, unless the function keeps its caller's.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/RegisterScavenging.h"

using namespace llvm;

// How far below the stack pointer an immediate reaches.
static constexpr int64_t MemoryReach = 4096, ALUReach = 1023;

/// To follow all registers takes longer than the rest of the frame, and only
/// distances that are out of reach need a free one. Registers that are saved
/// add less than half of what is in reach.
bool KGPURegisterInfo::requiresRegisterScavenging(
    const MachineFunction &MF) const {
  return MF.getFrameInfo().estimateStackSize(MF) > MemoryReach / 2;
}

/// The scavenger knows of no registers that share storage, so ask for all of
/// them.
static Register findUnusedReg(const TargetRegisterClass *RC,
                              const MachineFunction &MF,
                              const RegScavenger &RS) {
  const bool SinglePool =
      KGPUTargetMachine::get(MF).getRegFileMode() == KGPU::RegFile_SinglePool;
  for (MCPhysReg Reg : *RC) {
    SmallVector<MCPhysReg, 3> Shared{Reg};
    KGPURegisterInfo::getGPRAliasRegisters(Shared, Reg, SinglePool);
    if (none_of(Shared, [&](MCPhysReg R) { return RS.isRegUsed(R); }))
      return Reg;
  }
  return Register();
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
  const bool IsInFront = KGPUFrameLowering::keepsStackPointer(*MBB.getParent());
  int64_t Distance = (IsInFront ? 0 : int64_t(MFI.getStackSize())) -
                     Offset.getImm() - MFI.getObjectOffset(Base.getIndex());
  if (!isInt<32>(Distance)) {
    const Function &F = MBB.getParent()->getFunction();
    F.getContext().emitError("Function '" + F.getName() + "' needs " +
                             Twine(MFI.getStackSize()) +
                             " bytes of private memory");
    KCLC_UNREACHABLE("No offset reaches that far");
  }

  auto LoadDistance = [&](Register Into) {
    BuildMI(MBB, MI, MI->getDebugLoc(), TII.get(KGPU::IMOVri), Into)
        .addImm(-Distance)
        .addImm(0);
  };

  if (MI->mayLoadOrStore()) {
    if (Distance <= MemoryReach) {
      Base.ChangeToRegister(SP, /*isDef=*/false);
      Offset.setImm(-Distance);
      return;
    }
    // The usual scratch register is taken when it is what the store saves.
    Register Scratch =
        MI->readsRegister(KGPU::HW_TREG32)
            ? findUnusedReg(&KGPU::FullRCRegClass, *MBB.getParent(), *RS)
            : Register(KGPU::HW_TREG32);
    if (!Scratch) {
      KGPUTargetMachine::get(*MBB.getParent())
          .setCompileStatus(LLC_OutOfRegisters);
      // The program is refused, but the passes that follow want sound code.
      Base.ChangeToRegister(SP, /*isDef=*/false);
      Offset.setImm(0);
      return;
    }
    LoadDistance(Scratch);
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
  if (Distance <= ALUReach) {
    Offset.setImm(-Distance);
    return;
  }
  // The result's own register is free until the instruction writes it.
  Register Dst = MI->getOperand(0).getReg();
  Register Scratch = Dst == SP ? Register(KGPU::HW_TREG32) : Dst;
  LoadDistance(Scratch);
  MI->setDesc(TII.get(KGPU::IADDrr));
  Offset.ChangeToRegister(Scratch, /*isDef=*/false, /*isImp=*/false,
                          /*isKill=*/true);
}
