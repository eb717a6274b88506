//===- KillHoisting.cpp - Hoist pixel kills above branches ----------------===//
//
// A shader may compute the condition of a discard early, but kill the pixel
// only after unrelated control flow, which killed pixels could have skipped.
// This pass moves KILLFIBER, with the arithmetic of its own block that it
// depends on, to the block that defines their operands:
//
//   bb.0:                          bb.0:
//     %p = FCMP32rr %x, %y, 0        %p = FCMP32rr %x, %y, 0
//     BRANCH %c, %bb.2               KILLFIBER %p
//   bb.1:                    =>      BRANCH %c, %bb.2
//     ...                          bb.1:
//   bb.2:                            ...
//     KILLFIBER %p                 bb.2:
//
// Both blocks have to be control-equivalent and outside of loops, without
// stores and calls in them or in between. Only runs for chips that can read
// inputs after a kill.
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

/// A KILLFIBER, with the instructions of its block that it depends on.
class KillChain {
public:
  explicit KillChain(MachineInstr &Kill)
      : Kill(Kill), MRI(Kill.getMF()->getRegInfo()) {}
  /// Returns false if an instruction can't be moved, or if the operands are
  /// defined in several other blocks.
  bool collect();
  /// The block that defines the operands, or null if there are none.
  MachineBasicBlock *getSource() const { return Source; }
  void moveToSource();

private:
  bool addSources(const MachineInstr &MI);

  MachineInstr &Kill;
  const MachineRegisterInfo &MRI;
  MachineBasicBlock *Source = nullptr;
  SmallPtrSet<const MachineInstr *, 8> SourceDefs; ///< Defs in Source.
  SmallSetVector<MachineInstr *, 8> Chain;
};

} // namespace

/// Whether \p MI is arithmetic without side effects. Excludes convergent
/// instructions, which may read registers of other lanes.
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
      // Constant registers are live in all blocks.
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
    SourceDefs.insert(Def);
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

/// Whether \p MI has to precede the insertion point: PHIs, and markers that
/// keep registers together or alive, which follow the defs of these.
static bool isPhiOrMarker(const MachineInstr &MI) {
  return MI.isPHI() || KGPUInstrInfo::isFakeInstruction(MI);
}

void KillChain::moveToSource() {
  auto To = Source->begin();
  for (auto I = Source->begin(); I != Source->end(); ++I)
    if (SourceDefs.count(&*I))
      To = std::next(I);
  while (To != Source->end() && isPhiOrMarker(*To))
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
  for (const MachineInstr *MI : SourceDefs)
    for (const MachineOperand &MO : MI->defs())
      if (MO.getReg().isVirtual())
        Kill.getMF()->getRegInfo().clearKillFlags(MO.getReg());
}

namespace {

/// The control flow of a function.
struct Flow {
  MachineDominatorTree Dominators;
  MachinePostDominatorTree PostDominators;
  MachineLoopInfo Loops;

  explicit Flow(MachineFunction &MF) : Dominators(MF) {
    PostDominators.runOnMachineFunction(MF);
    Loops.getBase().analyze(Dominators.getBase());
  }
  bool canHoist(MachineBasicBlock &Target, MachineBasicBlock &KillBlock) const;
};

} // namespace

/// Whether a kill can be hoisted from \p KillBlock to \p Target: the blocks
/// are control-equivalent, and no path between them has visible side effects.
bool Flow::canHoist(MachineBasicBlock &Target,
                    MachineBasicBlock &KillBlock) const {
  if (!Dominators.dominates(&Target, &KillBlock) ||
      !PostDominators.dominates(&KillBlock, &Target) ||
      Loops.getLoopFor(&Target) || Loops.getLoopFor(&KillBlock))
    return false;
  SmallSetVector<MachineBasicBlock *, 8> Path;
  Path.insert(&Target);
  for (unsigned I = 0; I != Path.size(); ++I) {
    if (any_of(*Path[I], [](const MachineInstr &MI) {
          return MI.mayStore() || MI.isCall() || MI.isInlineAsm();
        }))
      return false;
    if (Path[I] != &KillBlock)
      Path.insert(Path[I]->succ_begin(), Path[I]->succ_end());
  }
  return true;
}

bool KGPU::hoistKills(MachineFunction &MF) {
  const KGPUTargetMachine &TM = KGPUTargetMachine::get(MF);
  // Other chips need all inputs to be read before a kill.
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
        !Blocks.canHoist(*Chain.getSource(), *Kill->getParent()))
      continue;
    Chain.moveToSource();
    Changed = true;
  }
  return Changed;
}
