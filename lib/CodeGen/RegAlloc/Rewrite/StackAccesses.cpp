//===- StackAccesses.cpp - Cluster spill code -----------------------------===//

#include "CodeGen/RegAlloc/Rewrite/StackAccesses.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

using namespace llvm;

static bool isStackAccess(const MachineInstr &MI) {
  const bool IsLoad = InstrKind(MI).is(KGPU::FLOADp, KGPU::ILOADp);
  return (IsLoad || InstrKind(MI).is(KGPU::FSTOREp, KGPU::ISTOREp)) &&
         MI.getOperand(IsLoad ? 1 : 0).isFI();
}

/// Returns the first instruction from \p I to \p End with the same opcode as
/// \p MI, if \p MI can move there.
template <typename Iterator>
static MachineInstr *findPartner(const MachineInstr &MI, Iterator I,
                                 Iterator End) {
  for (; I != End; ++I) {
    if (I->getOpcode() == MI.getOpcode())
      return &*I;
    if (!KGPU::canSwap(MI, *I))
      return nullptr;
  }
  return nullptr;
}

/// Moves \p MI down, before \p InsertPt. The instructions in between then no
/// longer kill its operands.
static void moveDown(MachineInstr &MI, MachineInstr &InsertPt) {
  MachineBasicBlock &Block = *MI.getParent();
  const TargetRegisterInfo *TRI =
      Block.getParent()->getSubtarget().getRegisterInfo();
  for (MachineInstr &Passed :
       make_range(std::next(MI.getIterator()), InsertPt.getIterator()))
    for (const MachineOperand &MO : MI.uses())
      if (MO.isReg() && MO.getReg())
        Passed.clearRegisterKills(MO.getReg(), TRI);
  Block.splice(InsertPt.getIterator(), &Block, MI.getIterator());
}

void KGPU::clusterStackAccesses(MachineBasicBlock &MBB) {
  SmallPtrSet<const MachineInstr *, 16> Moved;
  // Hoist accesses if possible, otherwise sink them.
  for (MachineInstr &MI : make_early_inc_range(MBB))
    if (isStackAccess(MI))
      if (MachineInstr *Above = findPartner(
              MI, std::next(MI.getReverseIterator()), MBB.instr_rend())) {
        MI.clearKillInfo();
        MBB.splice(std::next(Above->getIterator()), &MBB, MI.getIterator());
        Moved.insert(&MI);
      }
  for (MachineInstr &MI : make_early_inc_range(reverse(MBB))) {
    if (!isStackAccess(MI) || Moved.count(&MI))
      continue;
    if (MachineInstr *Below =
            findPartner(MI, std::next(MI.getIterator()), MBB.instr_end()))
      moveDown(MI, *Below);
  }
}
