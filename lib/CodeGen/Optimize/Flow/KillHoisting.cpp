//===- KillHoisting.cpp - Pixels that end as soon as they can -------------===//
//
// A shader may decide early that a pixel ends, but say so late: behind branches
// that have nothing to do with it, and which ended pixels need not take.
//
//===----------------------------------------------------------------------===//

#include "Chip/TargetFeatures.h"
#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "Support/RegisteredOption.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace {

/// The end of a pixel, and all in its block that it depends on.
class KillChain {
public:
  explicit KillChain(MachineInstr &Kill)
      : Kill(Kill), MRI(Kill.getMF()->getRegInfo()) {}
  /// False if something must stay, or comes from several blocks.
  bool collect();
  /// Where all values from other blocks are there; null if there are none.
  MachineBasicBlock *getSource() const { return Source; }
  void moveToSource();

private:
  bool addSources(const MachineInstr &MI);

  MachineInstr &Kill;
  const MachineRegisterInfo &MRI;
  MachineBasicBlock *Source = nullptr;
  SmallPtrSet<const MachineInstr *, 8> Outside;
  SmallSetVector<MachineInstr *, 8> Chain;
};

} // namespace

/// Other lanes may write what a convergent instruction reads.
static bool isMovable(const MachineInstr &MI) {
  return KGPUInstrInfo::isALU(MI) && !MI.mayLoadOrStore() &&
         !MI.isConvergent() && !KGPUInstrInfo::isRelAddrInstruction(MI) &&
         !MI.isCall() && !MI.hasUnmodeledSideEffects();
}

bool KillChain::addSources(const MachineInstr &MI) {
  for (const MachineOperand &MO : MI.uses()) {
    if (!MO.isReg() || !MO.getReg())
      continue;
    if (MO.getReg().isPhysical()) {
      // Constant registers are there from the start.
      if (!KGPUInstrInfo::isConstRegOpd(MI, MO))
        return false;
      continue;
    }
    MachineInstr *Def = MRI.getUniqueVRegDef(MO.getReg());
    if (!Def)
      return false;
    if (Def->getParent() == Kill.getParent()) {
      Chain.insert(Def);
      continue;
    }
    if (Source && Source != Def->getParent())
      return false;
    Source = Def->getParent();
    Outside.insert(Def);
  }
  return true;
}

bool KillChain::collect() {
  Chain.insert(&Kill);
  for (unsigned I = 0; I != Chain.size(); ++I)
    if ((I && !isMovable(*Chain[I])) || !addSources(*Chain[I]))
      return false;
  return true;
}

/// Instructions that hold registers stay behind what gives them.
static bool holdsRegisters(const MachineInstr &MI) {
  return MI.isPHI() || KGPUInstrInfo::isFakeInstruction(MI);
}

void KillChain::moveToSource() {
  auto To = Source->begin();
  for (auto I = Source->begin(); I != Source->end(); ++I)
    if (Outside.count(&*I))
      To = std::next(I);
  while (To != Source->end() && holdsRegisters(*To))
    ++To;
  MachineBasicBlock &From = *Kill.getParent();
  SmallVector<MachineInstr *, 8> InOrder;
  for (MachineInstr &MI : From)
    if (Chain.count(&MI))
      InOrder.push_back(&MI);
  for (MachineInstr *MI : InOrder) {
    Source->splice(To, &From, MI->getIterator());
    for (MachineOperand &MO : MI->uses())
      if (MO.isReg())
        MO.setIsKill(false);
  }
  for (const MachineInstr *MI : Outside)
    for (const MachineOperand &MO : MI->defs())
      if (MO.getReg().isVirtual())
        Kill.getMF()->getRegInfo().clearKillFlags(MO.getReg());
}

namespace {

/// Where the blocks of a function lie.
struct Flow {
  MachineDominatorTree Dominators;
  MachinePostDominatorTree Ends;
  MachineLoopInfo Loops;

  explicit Flow(MachineFunction &MF) : Dominators(MF) {
    Ends.runOnMachineFunction(MF);
    Loops.getBase().analyze(Dominators.getBase());
  }
  bool isFree(MachineBasicBlock &From, MachineBasicBlock &To) const;
};

} // namespace

/// Whether every pixel comes from \p From to \p To, and nothing that it does on
/// the way can be seen by others.
bool Flow::isFree(MachineBasicBlock &From, MachineBasicBlock &To) const {
  if (!Dominators.dominates(&From, &To) || !Ends.dominates(&To, &From) ||
      Loops.getLoopFor(&From) || Loops.getLoopFor(&To))
    return false;
  SmallSetVector<MachineBasicBlock *, 8> Path;
  Path.insert(&From);
  for (unsigned I = 0; I != Path.size(); ++I) {
    if (any_of(*Path[I], [](const MachineInstr &MI) {
          return MI.mayStore() || MI.isCall() || MI.isInlineAsm();
        }))
      return false;
    if (Path[I] != &To)
      Path.insert(Path[I]->succ_begin(), Path[I]->succ_end());
  }
  return true;
}

bool KGPU::hoistKills(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  // Other chips want all inputs to be read before.
  if (getRegisteredOption<bool>("disable-machine-sink") ||
      !TM.CompileOpts.Program.isPixel() ||
      !getTargetFeatureFlag(KF_SUPPORTS_BARY_AFTER_KILL) || MF.size() < 3)
    return false;
  SmallVector<MachineInstr *, 4> Kills;
  for (MachineBasicBlock &Block : MF)
    for (MachineInstr &MI : Block)
      if (MI.getOpcode() == KILLFIBER)
        Kills.push_back(&MI);
  if (Kills.empty())
    return false;
  const Flow Blocks(MF);
  bool Changed = false;
  for (MachineInstr *Kill : Kills) {
    KillChain Chain(*Kill);
    if (!Chain.collect() || !Chain.getSource() ||
        TM.Preambles.isInPreamble(*Chain.getSource()) ||
        !Blocks.isFree(*Chain.getSource(), *Kill->getParent()))
      continue;
    Chain.moveToSource();
    Changed = true;
  }
  return Changed;
}
