//===- ConditionHoisting.cpp - Conditions in front of their blocks --------===//
//
// Where paths meet, and at the end of a loop, the branch often depends on what
// was known long before:
//
// bb.0:                              bb.0:
//   BRANCH %a, %bb.2                   %b = UCMP32ri %n, 4
// bb.1:                                BRANCH %a, %bb.2
//   ...                          =>  bb.1:
// bb.2:                                ...
//   %b = UCMP32ri %n, 4              bb.2:
//   BRANCH %b, %bb.4                   BRANCH %b, %bb.4
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Schedule/ConditionHoisting.h"
#include "CodeGen/Schedule/BranchFiller.h"
#include "CodeGen/Schedule/IdleSlots.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

//===----------------------------------------------------------------------===//
// Room for predicates
//===----------------------------------------------------------------------===//

static bool isPredicate(const MachineInstr &MI) {
  return MI.getNumExplicitDefs() == 1 &&
         MI.getOperand(0).getReg().isVirtual() &&
         MI.getMF()->getRegInfo().getRegClass(MI.getOperand(0).getReg()) ==
             &PredRCRegClass;
}

unsigned PredicateRoom::countUsed() const {
  // Few come from further away.
  constexpr unsigned MostBlocks = 4, MostInstructions = 100;
  const MachineRegisterInfo &MRI = Block.getParent()->getRegInfo();
  const auto IsBehind = [&](const MachineInstr &User) {
    return User.getParent() == &Block
               ? User.isTerminator()
               : Dominators.dominates(&Block, User.getParent());
  };
  unsigned Count = 0, Blocks = 0;
  for (const auto *Node = Dominators.getBase().getNode(&Block);
       Node && Blocks < MostBlocks; Node = Node->getIDom(), ++Blocks) {
    unsigned Left = MostInstructions;
    for (const MachineInstr &MI : reverse(*Node->getBlock())) {
      if (!Left--)
        break;
      Count += isPredicate(MI) &&
               any_of(MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                      IsBehind);
    }
  }
  return Count;
}

bool PredicateRoom::fits(const MachineInstr &MI) {
  if (!isPredicate(MI))
    return true;
  if (!Used)
    Used = countUsed();
  return *Used < PredRCRegClass.getNumRegs();
}

void PredicateRoom::take(const MachineInstr &MI) {
  if (Used)
    *Used += isPredicate(MI);
}

//===----------------------------------------------------------------------===//
// Conditions
//===----------------------------------------------------------------------===//

namespace {

/// What computes the condition of a block's branch there.
class Condition {
public:
  explicit Condition(const MachineBasicBlock &Block) : Block(Block) {}
  /// Whether that is little, and \p To could do it as well.
  bool find(const MachineBasicBlock &To, MachineDominatorTree &Dominators);
  bool contains(const MachineInstr &MI) const {
    return is_contained(Steps, &MI);
  }

private:
  bool addSources(const MachineInstr &MI, const MachineBasicBlock &To,
                  MachineDominatorTree &Dominators);

  const MachineBasicBlock &Block;
  SmallSetVector<MachineInstr *, 4> Steps;
};

} // namespace

bool Condition::addSources(const MachineInstr &MI, const MachineBasicBlock &To,
                           MachineDominatorTree &Dominators) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  for (const MachineOperand &Use : MI.uses()) {
    if (!Use.isReg() || !Use.getReg().isVirtual())
      continue;
    MachineInstr *Def = MRI.getVRegDef(Use.getReg());
    if (Def->getParent() == &Block)
      Steps.insert(Def);
    else if (!Dominators.dominates(Def->getParent(), &To))
      return false;
  }
  return true;
}

bool Condition::find(const MachineBasicBlock &To,
                     MachineDominatorTree &Dominators) {
  constexpr unsigned MostSteps = 3;
  if (!addSources(*Block.getFirstTerminator(), To, Dominators))
    return false;
  for (unsigned I = 0; I < Steps.size(); ++I)
    if (Steps.size() > MostSteps || !isSpeculatable(*Steps[I]) ||
        !addSources(*Steps[I], To, Dominators))
      return false;
  return !Steps.empty();
}

/// Whether no call between \p To and the end of \p From, which it dominates,
/// wants the registers. Gives up on long paths.
static bool keepsPredicates(const MachineBasicBlock &From,
                            const MachineBasicBlock &To) {
  constexpr unsigned MostBlocks = 6;
  SmallSetVector<const MachineBasicBlock *, 8> Between;
  Between.insert(&From);
  for (unsigned I = 0; I < Between.size(); ++I) {
    if (Between.size() > MostBlocks || hasCall(*Between[I]))
      return false;
    for (const MachineBasicBlock *Pred : Between[I]->predecessors())
      if (Pred != &To)
        Between.insert(Pred);
  }
  return true;
}

/// Whether lanes run \p Block one after the other.
static bool runsForEachLane(const MachineBasicBlock &Block) {
  return any_of(Block.predecessors(), [](const MachineBasicBlock *Pred) {
    const auto Branch = Pred->getFirstTerminator();
    return Branch != Pred->end() &&
           InstrKind(*Branch).is(GETONE, GETLAST, GETLAST_MULTI);
  });
}

/// The last block in front of \p Block on all paths, if it runs about as often.
static MachineBasicBlock *getPlace(MachineBasicBlock &Block,
                                   const MachineLoopInfo &Loops,
                                   MachineDominatorTree &Dominators) {
  const MachineLoop *Loop = Loops.getLoopFor(&Block);
  const bool IsLatch = Loop && Loop->getLoopLatch() == &Block;
  const auto *Before = Dominators.getBase().getNode(&Block)->getIDom();
  if (!Before || (Block.pred_size() < 2 && !IsLatch))
    return nullptr;
  MachineBasicBlock *To = Before->getBlock();
  const auto &Preambles = KGPUTargetMachine::get(*Block.getParent()).Preambles;
  return Loops.getLoopFor(To) == Loop && !Preambles.isInPreamble(*To) &&
                 !runsForEachLane(*To)
             ? To
             : nullptr;
}

bool KGPU::moveCondition(MachineBasicBlock &Block, const MachineLoopInfo &Loops,
                         MachineDominatorTree &Dominators) {
  // Idle cycles that are worth a register.
  constexpr unsigned LongWait = 2;
  MachineBasicBlock *To = getPlace(Block, Loops, Dominators);
  Condition Early(Block);
  if (!To || !Early.find(*To, Dominators) ||
      IdleSlots(Block, /*IgnoresSlowUnits=*/true).count() < LongWait ||
      !keepsPredicates(Block, *To))
    return false;
  PredicateRoom Room(*To, Dominators);
  for (const MachineInstr &MI : Block) {
    if (!Early.contains(MI))
      continue;
    if (!Room.fits(MI))
      return false;
    Room.take(MI);
  }
  const auto End = To->getFirstTerminator();
  for (MachineInstr &MI : make_early_inc_range(Block))
    if (Early.contains(MI))
      To->splice(End, &Block, MI);
  return true;
}
