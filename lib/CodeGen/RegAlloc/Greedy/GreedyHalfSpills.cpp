//===- GreedyHalfSpills.cpp - Full registers instead of memory ------------===//
//
// Half registers may run out while full ones are left. What was spilled from a
// half register then goes to a full one: a conversion is faster than memory.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Greedy/GreedyAllocator.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/LiveStacks.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/VirtRegMap.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> EnableSpillHalfToFull(
    "kgpu-enable-spill-half-to-full", cl::init(true), cl::Hidden,
    cl::desc("Enable spilling Half register to full register"));

using Accesses = SmallVector<MachineInstr *, 8>;

static bool isStore(const MachineInstr &MI) {
  return MI.getOpcode() == KGPU::HFSTOREp;
}

/// Whether every way to a load passes a store. Otherwise nobody would define
/// the register there.
static bool isAlwaysStored(const Accesses &Slot) {
  SmallPtrSet<const MachineBasicBlock *, 8> Stores, Seen;
  SmallVector<const MachineBasicBlock *, 8> Waiting;
  for (const MachineInstr *MI : Slot)
    if (isStore(*MI))
      Stores.insert(MI->getParent());
  for (const MachineInstr *MI : Slot) {
    if (isStore(*MI))
      continue;
    // Stores behind the load in its own block do not count.
    const bool IsStoredBefore = any_of(Slot, [&](const MachineInstr *Other) {
      return isStore(*Other) && KGPUInstrInfo::isInstPriorTo(Other, MI);
    });
    if (!IsStoredBefore)
      Waiting.push_back(MI->getParent());
  }
  while (!Waiting.empty()) {
    const MachineBasicBlock *MBB = Waiting.pop_back_val();
    if (MBB->pred_empty())
      return false;
    for (const MachineBasicBlock *Pred : MBB->predecessors())
      if (!Stores.count(Pred) && Seen.insert(Pred).second)
        Waiting.push_back(Pred);
  }
  return true;
}

void KGPURAGreedy::spillHalfToFull() {
  auto &Stacks = getAnalysis<LiveStacks>();
  if (!EnableSpillHalfToFull || !Stacks.getNumIntervals())
    return;
  const KGPUInstrInfo &TII = *TM->getInstrInfo();
  MapVector<int, Accesses> Slots;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      int Slot;
      if ((MI.getOpcode() == KGPU::HFLOADp &&
           TII.isLoadFromStackSlot(MI, Slot)) ||
          (isStore(MI) && TII.isStoreToStackSlot(MI, Slot)))
        Slots[Slot].push_back(&MI);
    }

  for (auto &[Slot, Instrs] : Slots) {
    if (!Stacks.hasInterval(Slot) || !isAlwaysStored(Instrs))
      continue;
    const Register Full = MRI->createVirtualRegister(&KGPU::FullRCRegClass);
    VRM->grow();
    // The slot's own liveness covers that of the register.
    LiveInterval Range(Full, 0);
    VNInfo *Value = Range.getNextValue(SlotIndex(), LIS->getVNInfoAllocator());
    for (const LiveRange::Segment &S : Stacks.getInterval(Slot))
      Range.addSegment({S.start, S.end, Value});
    Matrix->invalidateVirtRegs();
    const MCRegister Phys = findFreeRegister(Range);
    if (!Phys)
      return;
    for (MachineInstr *MI : Instrs) {
      const bool IsStore = isStore(*MI);
      const Register Half = MI->getOperand(IsStore ? 2 : 0).getReg();
      MachineInstr &Convert = *MOVCVTInstrBuilder::buildHalfMove(
          *MI->getParent(), MI, IsStore ? Full : Half, IsStore ? Half : Full);
      LIS->ReplaceMachineInstrInMaps(*MI, Convert);
      MI->eraseFromParent();
    }
    for (LiveInterval *Piece : computeIntervals(Full))
      assignKGPU(*Piece, Phys);
    MF->getFrameInfo().RemoveStackObject(Slot);
  }
}
