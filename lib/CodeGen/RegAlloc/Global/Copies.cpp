//===- Copies.cpp - Functions that are still in SSA form ------------------===//
//
// The short way to registers: without LLVM's passes that leave SSA form, and
// without their analyses. It makes somewhat longer code where blocks meet, and
// takes less time.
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

/// Lets operands that an instruction reads and writes be one register.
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

/// Gives each PHI a register of its own, which its predecessors write and its
/// block copies: then no two values ever have to change places at once.
void KGPUGlobalRegAlloc::leaveSSA() {
  const MCInstrDesc &Copy = TII->get(TargetOpcode::COPY);
  for (MachineBasicBlock &MBB : *MF) {
    for (MachineInstr &MI : MBB)
      copyTiedOperands(MI, Copy);
    const auto First = MBB.getFirstNonPHI();
    while (!MBB.empty() && MBB.front().isPHI()) {
      MachineInstr &Phi = MBB.front();
      const Register Result = Phi.getOperand(0).getReg();
      const Register Arriving =
          MRI->createVirtualRegister(MRI->getRegClass(Result));
      BuildMI(MBB, First, DebugLoc(), Copy, Result).addReg(Arriving);
      SmallPtrSet<const MachineBasicBlock *, 8> Seen;
      for (unsigned I = 1; I < Phi.getNumOperands(); I += 2) {
        MachineBasicBlock &From = *Phi.getOperand(I + 1).getMBB();
        if (Seen.insert(&From).second)
          BuildMI(From, From.getFirstTerminator(), DebugLoc(), Copy, Arriving)
              .addReg(Phi.getOperand(I).getReg(),
                      getUndefRegState(Phi.getOperand(I).isUndef()));
      }
      Phi.eraseFromParent();
    }
  }
  MRI->leaveSSA();
}

/// Makes one register of the two that a copy names, if that is possible.
bool KGPUGlobalRegAlloc::join(const MachineInstr &Copy) {
  Register To = Copy.getOperand(1).getReg(), From = Copy.getOperand(0).getReg();
  if (To == From)
    return true;
  // A hint stays with its register.
  if (KGPURI::getKind(*MRI, From) != KGPURI::RegNone)
    std::swap(To, From);
  Interval &Kept = *find(To), &Gone = *find(From);
  if (KGPURI::getKind(*MRI, From) != KGPURI::RegNone ||
      KGPURI::getKind(*MRI, To) == KGPURI::RegConst ||
      MRI->getRegClass(From) != MRI->getRegClass(To) ||
      Kept.overlaps(Gone.Ranges))
    return false;
  Kept.mergeRanges(Gone.Ranges);
  Kept.Cost += Gone.Cost;
  Kept.Recipe.clear();
  Kept.OnlyWrite = Interval::Several;
  Kept.CopyOf = Register();
  Intervals[Register::virtReg2Index(From)] = nullptr;
  MRI->replaceRegWith(From, To);
  return true;
}

void KGPUGlobalRegAlloc::joinCopies() {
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
    if (join(*Copy))
      Joined.insert(Copy);
  // Where a value is made again, one register takes it all the way.
  for (Interval *I : Intervals)
    if (I)
      erase_if(I->Recipe,
               [&](const MachineInstr *Step) { return Joined.count(Step); });
  for (MachineInstr *Copy : Copies)
    if (Joined.count(Copy)) {
      Slots.erase(Copy);
      Copy->eraseFromParent();
    }
}
