//===- InstrPredicates.cpp - Shared tests of instructions -----------------===//

#include "CodeGen/Target/Instr/InstrPredicates.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/Instr/OperandQueries.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;
using namespace llvm::KGPU;

using Base = KGPUInstrInfoBase;
using Operands = KGPUOperandQueries;
using RegInfo = KGPURegisterInfo;

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

bool InstrInfo::isALU2Instr(const MachineInstr &MI) {
  return Base::getOperation(MI).getClass() == KIC_ALU2;
}

bool InstrInfo::isALU3Instr(const MachineInstr &MI) {
  return Base::getOperation(MI).getClass() == KIC_ALU3;
}

bool InstrInfo::isPredDef(const MachineInstr &MI) {
  return any_of(MI.defs(), [&](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg() &&
           RegInfo::isPredRegisterClass(Operands::getRegClass(MI, MO.getReg()));
  });
}

bool InstrInfo::accessesPhysPredRegs(const MachineInstr &MI) {
  return any_of(MI.operands(), [](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg() >= P0_0 && MO.getReg() <= P0_3;
  });
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

bool InstrInfo::hasBarrierInstr(const MachineBasicBlock &MBB) {
  return any_of(MBB, [](const MachineInstr &MI) {
    return InstrKind(MI).is(BAR, BARg, BARl);
  });
}

bool InstrInfo::hasPreambleInstr(const MachineBasicBlock &MBB) {
  auto I = MBB.getFirstTerminator();
  return I != MBB.end() && InstrKind(*I).is(SHPS, SHPE);
}

bool InstrInfo::hasGetOneOrGetLastInstr(const MachineBasicBlock &MBB) {
  auto I = MBB.getFirstTerminator();
  return I != MBB.end() && FLOWInstrInfo::isGetOneOrGetLast(*I);
}

bool InstrInfo::isSafeToSplitLiveInterval(Register Reg,
                                          const MachineFunction &MF) {
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  for (const MachineInstr &MI : MRI.use_nodbg_instructions(Reg))
    if (KGPUOpcodeQueries::isExtendRegUseInstruction(MI))
      return false;
  switch (KGPURI::getKind(MRI, Reg)) {
  case KGPURI::RegAgg:
  case KGPURI::RegOpMustVec:
  case KGPURI::RegIpMustVec:
    return false;
  default:
    return true;
  }
}

bool InstrInfo::isBlockMoveUGPRSafe(const MachineBasicBlock &A,
                                    const MachineBasicBlock &B) {
  auto Next = std::next(A.getIterator());
  if (Next == A.getParent()->end())
    return true;
  SmallSet<Register, 8> LiveThrough;
  for (const MachineBasicBlock::RegisterMaskPair &LiveIn : Next->liveins())
    if (RegInfo::isUGPRRegisterClass(RegInfo::getPhysRegClass(LiveIn.PhysReg)))
      LiveThrough.insert(LiveIn.PhysReg);
  if (LiveThrough.empty())
    return true;

  // Fibers that come from before A run B while others still need the values.
  if (any_of(B.predecessors(), [&](const MachineBasicBlock *Pred) {
        return Pred->getNumber() < A.getNumber();
      }))
    return false;
  for (const MachineInstr &MI : B)
    for (const MachineOperand &MO : MI.operands()) {
      if (!MO.isReg() || !MO.isDef())
        break;
      if (LiveThrough.count(MO.getReg()))
        return false;
    }
  return true;
}

/// The block ends in a branch that only one fiber takes, or is empty.
static bool endsForOneFiber(const MachineBasicBlock &MBB) {
  auto Last = MBB.getLastNonDebugInstr();
  return Last == MBB.end() || FLOWInstrInfo::isGetOneOrGetLast(*Last);
}

bool InstrInfo::isCSEOptimizableMBB(const MachineBasicBlock &A,
                                    const MachineBasicBlock &B,
                                    const MachineRegisterInfo &MRI,
                                    Register Reg) {
  if (!hasNItems(A.begin(), A.end(), 2) || !FLOWInstrInfo::isJump(A.back()))
    return hasNItemsOrMore(A.begin(), A.end(), 2);
  // Without its computation the block would disappear, and with it the edge
  // that tells the values of a PHI apart.
  for (const MachineInstr &Use : MRI.use_nodbg_instructions(Reg)) {
    if (!Use.isPHI())
      continue;
    for (unsigned I = 1; I != Use.getNumOperands(); I += 2)
      if (Use.getOperand(I).getReg() != Reg &&
          endsForOneFiber(*Use.getOperand(I + 1).getMBB()))
        return false;
  }
  return !endsForOneFiber(B);
}

//===----------------------------------------------------------------------===//
// Printing
//===----------------------------------------------------------------------===//

void KGPU::printModifier(raw_ostream &OS, const MachineInstr &MI) {
  InstrKind K(MI);
  if (K.isGeneric() && !MI.isInlineAsm())
    return;
  uint64_t Word = Base::getModifierVal(MI);
  uint64_t Repeat = Mod::Rpt.get(Word);
  if (Repeat) {
    OS << " rpt=" << Repeat;
    for (BitField Advances : Mod::SrcRpt)
      OS << ':' << Advances.get(Word);
  }
  if (uint64_t Range = Mod::RelAddrRange.get(Word))
    OS << " rel-addr-range=" << Range;
  if (!Repeat && Mod::Nop.get(Word) &&
      (K.getClass() == KIC_ALU2 || K.getClass() == KIC_ALU3))
    OS << " (nop" << Mod::Nop.get(Word) << ')';
  if (Mod::Sync.get(Word))
    OS << " (sy)";
  if (Mod::SyncShort.get(Word))
    OS << " (ss)";
  if (Mod::JoinPoint.get(Word))
    OS << " (jp)";
}

//===----------------------------------------------------------------------===//
// Builders
//===----------------------------------------------------------------------===//

/// An instruction that only reads \p Regs.
static void buildUse(MachineBasicBlock &MBB, MachineBasicBlock::iterator I,
                     unsigned Opcode, ArrayRef<Register> Regs) {
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  MachineInstrBuilder MIB = BuildMI(MBB, I, DebugLoc(), TII.get(Opcode));
  for (Register Reg : Regs)
    MIB.addReg(Reg);
  MIB.addImm(Mod::Default);
}

void FakeInstrBuilder::splitCombineInstr(MachineInstr &MI) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  auto IsPart = [&](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg() &&
           (MO.getReg().isPhysical() || MRI.getVRegDef(MO.getReg()));
  };
  auto Vector =
      makeArrayRef(MI.operands_begin(), KGPUOpcodeQueries::getCombineSize(MI));
  if (all_of(Vector, IsPart))
    return;

  SmallVector<Register, 4> Run;
  auto EndRun = [&] {
    if (Run.size() > 1)
      buildUse(*MI.getParent(), MI,
               KGPUOpcodeQueries::getCombineOpcode(Run.size()), Run);
    Run.clear();
  };
  for (const MachineOperand &MO : Vector) {
    if (IsPart(MO))
      Run.push_back(MO.getReg());
    else
      EndRun();
  }
  EndRun();
  MI.eraseFromParent();
}

void FakeInstrBuilder::buildExtendRegUse(MachineBasicBlock &MBB,
                                         MachineBasicBlock::iterator I,
                                         ArrayRef<Register> Regs) {
  while (!Regs.empty()) {
    ArrayRef<Register> Group = Regs.take_front(4);
    buildUse(MBB, I, EXTENDREGUSE + Group.size() - 1, Group);
    Regs = Regs.drop_front(Group.size());
  }
}
