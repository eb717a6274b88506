//===- Rewriting.cpp - The registers of finished code ---------------------===//

#include "CodeGen/RegAlloc/FixedRegisters.h"
#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

void KGPUGlobalRegAlloc::reload(MachineInstr &Reader, const Interval &I) {
  auto Before = Reader.getIterator();
  MachineBasicBlock &MBB = *Reader.getParent();
  while (Before != MBB.begin() && areOneMoment(*std::prev(Before), Reader))
    --Before;
  if (!I.Recipe.empty())
    rematerialize(Before, I);
  else if (const MCRegister Full = I.Place->Life.Phys)
    MOVCVTInstrBuilder::buildHalfMove(MBB, Before, I.Phys, Full);
  else
    TII->loadRegFromStackSlot(MBB, Before, I.Phys, I.Place->Frame,
                              MRI->getRegClass(I.Reg), TRI);
}

void KGPUGlobalRegAlloc::save(MachineInstr &Writer, const Interval &I) {
  auto Behind = std::next(Writer.getIterator());
  MachineBasicBlock &MBB = *Writer.getParent();
  while (Behind != MBB.end() && areOneMoment(Writer, *Behind))
    ++Behind;
  if (const MCRegister Full = I.Place->Life.Phys)
    MOVCVTInstrBuilder::buildHalfMove(MBB, Behind, Full, I.Phys);
  else
    TII->storeRegToStackSlot(MBB, Behind, I.Phys, /*isKill=*/false,
                             I.Place->Frame, MRI->getRegClass(I.Reg), TRI);
}

void KGPUGlobalRegAlloc::rewrite() {
  // Constants are made again from the first instruction that made them.
  SmallPtrSet<const MachineInstr *, 16> Models;
  for (const Interval *I : Intervals)
    if (I && I->IsReloaded)
      Models.insert(I->Recipe.begin(), I->Recipe.end());

  SmallVector<Interval *, 8> Seen;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      Seen.clear();
      for (MachineOperand &MO : MI.operands()) {
        // What a call changes counts as used here: callers of this function
        // keep nothing in it.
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
          reload(MI, *I);
        if (is_contained(I->Saves, &MI))
          save(MI, *I);
      }
      if (MI.isCopy() && MI.getNumOperands() == 2 && !Models.count(&MI) &&
          (MI.getOperand(0).getReg() == MI.getOperand(1).getReg() ||
           MI.getOperand(1).isUndef()))
        MI.eraseFromParent();
    }
}
