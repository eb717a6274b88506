//===- InstructionOrder.cpp - Whether instructions can be moved or swapped ===//

#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Schedule/MemoryOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Swapping two instructions
//===----------------------------------------------------------------------===//

/// Whether \p MI may access registers that its operands don't name.
static bool mayAccessAny(const MachineInstr &MI, RegisterAccess Kind) {
  return MI.isCall() || MI.isInlineAsm() ||
         (Kind == RegisterAccess::Write
              ? KGPUInstrInfo::isRelAddrWriteInstr(MI)
              : KGPUInstrInfo::isRelAddrInstruction(MI));
}

/// Whether frame indexes access \p Reg. They use the stack pointer, and write
/// the address to a temporary register if the offset is too large.
static bool isAccessedByFrameIndex(MCRegister Reg, RegisterAccess Kind) {
  return Reg == HW_TREG32 || (Reg == HW_SP && Kind == RegisterAccess::Any);
}

bool KGPU::mayAccess(const MachineInstr &MI, MCRegister Reg,
                     RegisterAccess Kind) {
  if (MI.isDebugInstr())
    return false;
  return mayAccessAny(MI, Kind) ||
         any_of(MI.operands(), [&](const MachineOperand &MO) {
           if (MO.isFI())
             return isAccessedByFrameIndex(Reg, Kind);
           return MO.isReg() && MO.getReg() &&
                  (MO.isDef() || Kind == RegisterAccess::Any) &&
                  KGPURegisterInfo::areOverlappingRegs(MO.getReg(), Reg);
         });
}

Optional<SmallVector<MCRegister, 4>>
KGPU::getWrittenRegisters(const MachineInstr &MI) {
  SmallVector<MCRegister, 4> Written;
  if (MI.isDebugInstr())
    return Written;
  if (mayAccessAny(MI, RegisterAccess::Write))
    return None;
  for (const MachineOperand &MO : MI.operands()) {
    if (MO.isFI())
      Written.push_back(HW_TREG32);
    else if (MO.isReg() && MO.isDef() && MO.getReg() &&
             !KGPURegisterInfo::isNullOrDummyReg(MO.getReg()))
      Written.push_back(MO.getReg().asMCReg());
  }
  return Written;
}

/// Whether \p B has a dependence on the register operands of \p A.
static bool hasDependence(const MachineInstr &A, const MachineInstr &B) {
  return any_of(A.operands(), [&](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg() &&
           !KGPURegisterInfo::isNullOrDummyReg(MO.getReg()) &&
           mayAccess(B, MO.getReg(),
                     MO.isDef() ? RegisterAccess::Any : RegisterAccess::Write);
  });
}

bool KGPU::canSwap(const MachineInstr &A, const MachineInstr &B) {
  return !hasDependence(A, B) && !hasDependence(B, A) &&
         !mustKeepOrder(A, B, /*AA=*/nullptr);
}

//===----------------------------------------------------------------------===//
// Accesses and liveness of a register
//===----------------------------------------------------------------------===//

RegisterWriter KGPU::findWriter(MachineInstr &MI, MCRegister Reg,
                                unsigned Most) {
  unsigned Distance = 0;
  for (auto I = MI.getIterator(); I != MI.getParent()->begin();) {
    if ((--I)->isDebugInstr())
      continue;
    if (++Distance > Most)
      break;
    if (mayAccess(*I, Reg, RegisterAccess::Write))
      return {&*I, Distance};
  }
  return {};
}

bool KGPU::isAccessedBetween(const MachineInstr &First,
                             const MachineInstr &Last, MCRegister Reg) {
  return any_of(make_range(std::next(First.getIterator()), Last.getIterator()),
                [&](const MachineInstr &MI) { return mayAccess(MI, Reg); });
}

/// Whether \p Reg overlaps a reserved register, whose liveness is unknown.
static bool isReserved(const MachineFunction &MF, MCRegister Reg) {
  SmallVector<MCPhysReg, 3> Storage{MCPhysReg(Reg)};
  KGPURegisterInfo::getGPRAliasRegisters(Storage, Reg, /*Overlap=*/true);
  return any_of(Storage, [&](MCPhysReg Part) {
    return MF.getRegInfo().isReserved(Part);
  });
}

static bool mayBeLiveIn(const MachineBasicBlock &Block, MCRegister Reg) {
  return isReserved(*Block.getParent(), Reg) ||
         any_of(Block.liveins(),
                [&](const MachineBasicBlock::RegisterMaskPair &Live) {
                  return KGPURegisterInfo::areOverlappingRegs(Live.PhysReg,
                                                              Reg);
                });
}

/// Whether \p MI, which accesses \p Reg, defines all of it without using it.
static bool overwrites(const MachineInstr &MI, MCRegister Reg) {
  return !mayAccessAny(MI, RegisterAccess::Any) && MI.definesRegister(Reg) &&
         none_of(MI.operands(), [&](const MachineOperand &MO) {
           return MO.isReg() && MO.isUse() && MO.getReg() &&
                  KGPURegisterInfo::areOverlappingRegs(MO.getReg(), Reg);
         });
}

MachineInstr *KGPU::findNextAccess(MachineInstr &MI, MCRegister Reg) {
  const auto End = MI.getParent()->instr_end();
  const auto Next =
      std::find_if(std::next(MI.getIterator()), End,
                   [&](const MachineInstr &I) { return mayAccess(I, Reg); });
  return Next == End ? nullptr : &*Next;
}

bool KGPU::isLiveAfter(MachineInstr &MI, MCRegister Reg) {
  if (isReserved(*MI.getMF(), Reg))
    return true;
  if (const MachineInstr *Next = findNextAccess(MI, Reg))
    return !overwrites(*Next, Reg);
  return any_of(
      MI.getParent()->successors(),
      [&](const MachineBasicBlock *Succ) { return mayBeLiveIn(*Succ, Reg); });
}

//===----------------------------------------------------------------------===//
// Speculation and divergence
//===----------------------------------------------------------------------===//

bool KGPU::isPureArithmetic(const MachineInstr &MI) {
  const KGPUInstrClass Class = KGPUInstrInfo::getInstrClass(MI);
  return (MI.isCopy() || Class == KIC_MOV || Class == KIC_ALU2 ||
          Class == KIC_ALU3) &&
         !MI.mayLoadOrStore() && !MI.hasUnmodeledSideEffects() &&
         !MI.isConvergent() && MI.getNumExplicitDefs() == 1 &&
         MI.getOpcode() != MOVMSK;
}

bool KGPU::isSpeculatableAfterRA(const MachineInstr &MI) {
  return isPureArithmetic(MI) && !KGPUInstrInfo::isRelAddrInstruction(MI) &&
         all_of(MI.operands(), [](const MachineOperand &MO) {
           if (!MO.isReg() || !MO.getReg())
             return true;
           // Lanes on the other side of a divergent branch may have changed a
           // uniform register.
           return MO.isDef() ? KGPURegisterInfo::isGeneralReg(MO.getReg())
                             : !KGPURegisterInfo::isUniformReg(MO.getReg());
         });
}

bool KGPU::dependsOnActiveLanes(const MachineInstr &MI) {
  return MI.isConvergent() || MI.isCall() || MI.isInlineAsm() ||
         KGPUInstrInfo::getInstrClass(MI) == KIC_SYNC ||
         KGPUInstrInfo::isAtomicInstruction(MI) || MI.getOpcode() == KILLFIBER;
}

bool KGPU::definesSharedRegister(const MachineInstr &MI) {
  return any_of(MI.operands(), [](const MachineOperand &MO) {
    return MO.isReg() && MO.isDef() && MO.getReg() &&
           (MO.getReg() == HW_A1 ||
            KGPURegisterInfo::isUniformReg(MO.getReg()) ||
            KGPURegisterInfo::isConstReg(MO.getReg()));
  });
}

bool KGPU::hasCompleteLiveIns(const MachineFunction &MF) {
  return none_of(MF, [](const MachineBasicBlock &Block) {
    return any_of(Block, [](const MachineInstr &MI) {
      return KGPUInstrInfo::isRelAddrWriteInstr(MI);
    });
  });
}

bool KGPU::clobbersLiveIn(const MachineInstr &MI,
                          const MachineBasicBlock &Path) {
  return any_of(MI.operands(), [&](const MachineOperand &MO) {
    return MO.isReg() && MO.isDef() && MO.getReg() &&
           mayBeLiveIn(Path, MO.getReg());
  });
}
