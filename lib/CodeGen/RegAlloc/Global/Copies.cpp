//===- Copies.cpp - PHI elimination and copy coalescing -------------------===//
//
// In the simplified pipeline, functions reach the global allocator in SSA form.
// This file then lowers their PHIs and two-address instructions (tied operands)
// to copies, and coalesces the copies. LLVM's passes for these steps can leave
// fewer copies at joins, and the complete pipeline runs them before the
// allocator. But they need several analyses and take more compile time.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Global/GlobalAllocator.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool>
    CoalescePhis("coalesce-phi", cl::init(true), cl::Hidden,
                 cl::desc("Coalesce phi operands and try to reduce move "
                          "instructions"));

/// Inserts copies so that tied operands use the same register.
static void copyTiedOperands(MachineInstr &MI, const MCInstrDesc &Copy) {
  for (unsigned Def = 0, Use; Def < MI.getNumOperands(); ++Def) {
    if (!MI.getOperand(Def).isReg() || !MI.isRegTiedToUseOperand(Def, &Use))
      continue;
    const Register Result = MI.getOperand(Def).getReg();
    MachineOperand &Source = MI.getOperand(Use);
    if (Source.getReg() == Result)
      continue;
    BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), Copy, Result)
        .addReg(Source.getReg(), getUndefRegState(Source.isUndef()));
    Source.setReg(Result);
    Source.setIsUndef(false);
  }
}

/// Replaces each PHI with a new register, which the predecessors write and the
/// block copies to the result. So the copies in a predecessor never depend on
/// each other.
void KGPUGlobalRegAlloc::leaveSSA() {
  const MCInstrDesc &Copy = TII->get(TargetOpcode::COPY);
  for (MachineBasicBlock &MBB : *MF) {
    for (MachineInstr &MI : MBB)
      copyTiedOperands(MI, Copy);
    const auto First = MBB.getFirstNonPHI();
    while (!MBB.empty() && MBB.front().isPHI()) {
      MachineInstr &Phi = MBB.front();
      const Register Result = Phi.getOperand(0).getReg();
      const Register Incoming =
          MRI->createVirtualRegister(MRI->getRegClass(Result));
      BuildMI(MBB, First, DebugLoc(), Copy, Result).addReg(Incoming);
      SmallPtrSet<const MachineBasicBlock *, 8> Seen;
      for (unsigned I = 1; I < Phi.getNumOperands(); I += 2) {
        MachineBasicBlock &From = *Phi.getOperand(I + 1).getMBB();
        if (Seen.insert(&From).second)
          BuildMI(From, From.getFirstTerminator(), DebugLoc(), Copy, Incoming)
              .addReg(Phi.getOperand(I).getReg(),
                      getUndefRegState(Phi.getOperand(I).isUndef()));
      }
      Phi.eraseFromParent();
    }
  }
  MRI->leaveSSA();
}

/// Replaces the destination of \p Copy with its source, or the reverse, unless
/// they interfere. Returns whether the copy is redundant.
bool KGPUGlobalRegAlloc::coalesce(const MachineInstr &Copy) {
  Register To = Copy.getOperand(1).getReg(), From = Copy.getOperand(0).getReg();
  if (To == From)
    return true;
  // A register with a hint is kept.
  if (KGPURI::getKind(*MRI, From) != KGPURI::RegNone)
    std::swap(To, From);
  Interval &ToInterval = *find(To), &FromInterval = *find(From);
  if (KGPURI::getKind(*MRI, From) != KGPURI::RegNone ||
      KGPURI::getKind(*MRI, To) == KGPURI::RegConst ||
      MRI->getRegClass(From) != MRI->getRegClass(To) ||
      ToInterval.overlaps(FromInterval.Ranges))
    return false;
  ToInterval.mergeRanges(FromInterval.Ranges);
  ToInterval.Cost += FromInterval.Cost;
  ToInterval.RematInstrs.clear();
  ToInterval.OnlyDef = Interval::Several;
  ToInterval.CopyOf = Register();
  Intervals[Register::virtReg2Index(From)] = nullptr;
  MRI->replaceRegWith(From, To);
  return true;
}

void KGPUGlobalRegAlloc::coalesceCopies() {
  if (!CoalescePhis)
    return;
  SmallVector<MachineInstr *, 32> Copies;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (MI.isCopy() && MI.getOperand(0).getReg().isVirtual() &&
          MI.getOperand(1).getReg().isVirtual())
        Copies.push_back(&MI);
  stable_sort(Copies, [&](const MachineInstr *A, const MachineInstr *B) {
    return block(*A).Frequency > block(*B).Frequency;
  });
  SmallPtrSet<const MachineInstr *, 32> Joined;
  for (MachineInstr *Copy : Copies)
    if (coalesce(*Copy))
      Joined.insert(Copy);
  // Rematerialisation computes everything in a single register, so it doesn't
  // need the coalesced copies.
  for (Interval *I : Intervals)
    if (I)
      erase_if(I->RematInstrs,
               [&](const MachineInstr *Step) { return Joined.count(Step); });
  for (MachineInstr *Copy : Copies)
    if (Joined.count(Copy)) {
      Slots.erase(Copy);
      Copy->eraseFromParent();
    }
}
