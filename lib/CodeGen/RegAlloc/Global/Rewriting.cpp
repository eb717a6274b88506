//===- Rewriting.cpp - Rewrite virtual registers, insert spill code -------===//
//
// Runs after the assignment of the global register allocator. Replaces virtual
// registers with the assigned physical ones, and deletes most copies that have
// no effect then.
//
// Also inserts the spill code. Spilling has replaced each spilled value with
// short intervals (Spilling.cpp). An interval that begins with a use gets a
// load before it; a definition whose value other intervals need gets a store
// after it. Instead, instructions that compute the value from constants can be
// cloned before the use (rematerialisation). If half registers were spilled
// to a free full register, moves replace the stores and loads.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/FixedRegisters.h"
#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

void KGPUGlobalRegAlloc::insertReload(MachineInstr &User, const Interval &I) {
  auto InsertPt = User.getIterator();
  MachineBasicBlock &MBB = *User.getParent();
  while (InsertPt != MBB.begin() && areSimultaneous(*std::prev(InsertPt), User))
    --InsertPt;
  if (!I.RematInstrs.empty())
    rematerialize(InsertPt, I);
  else if (const MCRegister Full = I.Spill->Live.Phys)
    MOVCVTInstrBuilder::buildHalfMove(MBB, InsertPt, I.Phys, Full);
  else
    TII->loadRegFromStackSlot(MBB, InsertPt, I.Phys, I.Spill->FrameIndex,
                              MRI->getRegClass(I.Reg), TRI);
}

void KGPUGlobalRegAlloc::insertSpill(MachineInstr &Def, const Interval &I) {
  auto InsertPt = std::next(Def.getIterator());
  MachineBasicBlock &MBB = *Def.getParent();
  while (InsertPt != MBB.end() && areSimultaneous(Def, *InsertPt))
    ++InsertPt;
  if (const MCRegister Full = I.Spill->Live.Phys)
    MOVCVTInstrBuilder::buildHalfMove(MBB, InsertPt, Full, I.Phys);
  else
    TII->storeRegToStackSlot(MBB, InsertPt, I.Phys, /*isKill=*/false,
                             I.Spill->FrameIndex, MRI->getRegClass(I.Reg), TRI);
}

void KGPUGlobalRegAlloc::rewrite() {
  // Rematerialisation clones these instructions, so they must not be deleted.
  SmallPtrSet<const MachineInstr *, 16> RematDefs;
  for (const Interval *I : Intervals)
    if (I && I->IsReloaded)
      RematDefs.insert(I->RematInstrs.begin(), I->RematInstrs.end());

  SmallVector<Interval *, 8> Seen;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      Seen.clear();
      for (MachineOperand &MO : MI.operands()) {
        // Registers that a call clobbers count as used, since callers of this
        // function keep no values in them.
        if (MO.isRegMask())
          MRI->addPhysRegsUsedFromRegMask(MO.getRegMask());
        if (!MO.isReg() || !MO.getReg().isVirtual())
          continue;
        Interval *I = find(MO.getReg());
        if (MI.isDebugInstr()) {
          MO.setReg(I ? Register(I->Phys) : Register());
          continue;
        }
        KCLC_ASSERT(I && I->Phys && "No physical register allocated");
        if (!is_contained(Seen, I))
          Seen.push_back(I);
        MO.setReg(I->Phys);
      }
      for (const Interval *I : Seen) {
        if (I->IsReloaded && I->begin() + 1 == Slots.lookup(&MI))
          insertReload(MI, *I);
        if (is_contained(I->Stores, &MI))
          insertSpill(MI, *I);
      }
      if (MI.isCopy() && MI.getNumOperands() == 2 && !RematDefs.count(&MI) &&
          (MI.getOperand(0).getReg() == MI.getOperand(1).getReg() ||
           MI.getOperand(1).isUndef()))
        MI.eraseFromParent();
    }
}
