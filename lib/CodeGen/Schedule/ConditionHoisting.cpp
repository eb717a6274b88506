//===- ConditionHoisting.cpp - Hoist branch conditions to dominators ------===//
//
// Hoists the instructions that compute the branch condition of a join or a loop
// latch to the immediate dominator, where their operands are often available.
// The branch then doesn't have to wait for them:
//
// bb.0:                              bb.0:
//   BRANCH %a, %bb.2                   %b = UCMP32ri %n, 4
// bb.1:                                BRANCH %a, %bb.2
//   ...                          =>  bb.1:
// bb.2:                                ...
//   %b = UCMP32ri %n, 4              bb.2:
//   BRANCH %b, %bb.4                   BRANCH %b, %bb.4
//
// Only moves a few instructions that can be speculated.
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
// Free predicate registers
//===----------------------------------------------------------------------===//

static bool isPredicate(const MachineInstr &MI) {
  return MI.getNumExplicitDefs() == 1 &&
         MI.getOperand(0).getReg().isVirtual() &&
         MI.getMF()->getRegInfo().getRegClass(MI.getOperand(0).getReg()) ==
             &PredRCRegClass;
}

unsigned FreePredicates::countUsed() const {
  // Few predicates have longer live ranges.
  constexpr unsigned MaxBlocks = 4, MaxInstrs = 100;
  const MachineRegisterInfo &MRI = Block.getParent()->getRegInfo();
  const auto IsBelow = [&](const MachineInstr &User) {
    return User.getParent() == &Block
               ? User.isTerminator()
               : Dominators.dominates(&Block, User.getParent());
  };
  unsigned Count = 0, Blocks = 0;
  for (const auto *Node = Dominators.getBase().getNode(&Block);
       Node && Blocks < MaxBlocks; Node = Node->getIDom(), ++Blocks) {
    unsigned Left = MaxInstrs;
    for (const MachineInstr &MI : reverse(*Node->getBlock())) {
      if (!Left--)
        break;
      Count += isPredicate(MI) &&
               any_of(MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                      IsBelow);
    }
  }
  return Count;
}

bool FreePredicates::fits(const MachineInstr &MI) {
  if (!isPredicate(MI))
    return true;
  if (!Used)
    Used = countUsed();
  return *Used < PredRCRegClass.getNumRegs();
}

void FreePredicates::take(const MachineInstr &MI) {
  if (Used)
    *Used += isPredicate(MI);
}

//===----------------------------------------------------------------------===//
// Conditions
//===----------------------------------------------------------------------===//

namespace {

/// The instructions of a block that compute the condition of its branch.
class Condition {
public:
  explicit Condition(const MachineBasicBlock &Block) : Block(Block) {}
  /// Collects them. Returns false if they are too many, or can't be hoisted to
  /// \p To.
  bool find(const MachineBasicBlock &To, MachineDominatorTree &Dominators);
  bool contains(const MachineInstr &MI) const {
    return is_contained(Instrs, &MI);
  }

private:
  bool addOperands(const MachineInstr &MI, const MachineBasicBlock &To,
                   MachineDominatorTree &Dominators);

  const MachineBasicBlock &Block;
  SmallSetVector<MachineInstr *, 4> Instrs;
};

} // namespace

/// Adds the definitions of operands of \p MI in its block. Returns false if
/// another operand isn't available in \p To.
bool Condition::addOperands(const MachineInstr &MI, const MachineBasicBlock &To,
                            MachineDominatorTree &Dominators) {
  const MachineRegisterInfo &MRI = MI.getMF()->getRegInfo();
  for (const MachineOperand &Use : MI.uses()) {
    if (!Use.isReg() || !Use.getReg().isVirtual())
      continue;
    MachineInstr *Def = MRI.getVRegDef(Use.getReg());
    if (Def->getParent() == &Block)
      Instrs.insert(Def);
    else if (!Dominators.dominates(Def->getParent(), &To))
      return false;
  }
  return true;
}

bool Condition::find(const MachineBasicBlock &To,
                     MachineDominatorTree &Dominators) {
  constexpr unsigned MaxInstrs = 3;
  if (!addOperands(*Block.getFirstTerminator(), To, Dominators))
    return false;
  for (unsigned I = 0; I < Instrs.size(); ++I)
    if (Instrs.size() > MaxInstrs || !isSpeculatable(*Instrs[I]) ||
        !addOperands(*Instrs[I], To, Dominators))
      return false;
  return !Instrs.empty();
}

/// Whether no call clobbers predicates on a path from the end of \p To to the
/// end of \p From, which \p To dominates. Returns false for long paths.
static bool preservesPredicates(const MachineBasicBlock &From,
                                const MachineBasicBlock &To) {
  constexpr unsigned MaxBlocks = 6;
  SmallSetVector<const MachineBasicBlock *, 8> Between;
  Between.insert(&From);
  for (unsigned I = 0; I < Between.size(); ++I) {
    if (Between.size() > MaxBlocks || hasCall(*Between[I]))
      return false;
    for (const MachineBasicBlock *Pred : Between[I]->predecessors())
      if (Pred != &To)
        Between.insert(Pred);
  }
  return true;
}

/// Whether a branch selects single lanes that execute \p Block in turn.
static bool isExecutedPerLane(const MachineBasicBlock &Block) {
  return any_of(Block.predecessors(), [](const MachineBasicBlock *Pred) {
    const auto Branch = Pred->getFirstTerminator();
    return Branch != Pred->end() &&
           InstrKind(*Branch).is(GETONE, GETLAST, GETLAST_MULTI);
  });
}

/// The loop that consists of \p Block; null if there is none. It needs few
/// predicates itself.
static const MachineLoop *getShortLoop(const MachineBasicBlock &Block,
                                       const MachineLoopInfo &Loops) {
  const MachineLoop *Loop = Loops.getLoopFor(&Block);
  return Loop && Loop->getNumBlocks() == 1 && count_if(Block, isPredicate) == 1
             ? Loop
             : nullptr;
}

/// The immediate dominator of \p Block, or the preheader of a short loop before
/// it, if hoisting to it can be profitable and it executes about as often; else
/// null.
static MachineBasicBlock *getTarget(MachineBasicBlock &Block,
                                    const MachineLoopInfo &Loops,
                                    MachineDominatorTree &Dominators) {
  const MachineLoop *Loop = Loops.getLoopFor(&Block);
  const bool IsLatch = Loop && Loop->getLoopLatch() == &Block;
  const auto *IDom = Dominators.getBase().getNode(&Block)->getIDom();
  if (!IDom)
    return nullptr;
  MachineBasicBlock *To = IDom->getBlock();
  if (const MachineLoop *Before = getShortLoop(*To, Loops);
      Before && Before != Loop)
    To = Before->getLoopPreheader();
  else if (Block.pred_size() < 2 && !IsLatch)
    return nullptr;
  if (!To)
    return nullptr;
  const auto &Preambles = KGPUTargetMachine::get(*Block.getParent()).Preambles;
  return Loops.getLoopFor(To) == Loop && !Preambles.isInPreamble(*To) &&
                 !isExecutedPerLane(*To)
             ? To
             : nullptr;
}

bool KGPU::hoistCondition(MachineBasicBlock &Block,
                          const MachineLoopInfo &Loops,
                          MachineDominatorTree &Dominators) {
  // To save fewer idle cycles isn't worth a longer live range.
  constexpr unsigned MinIdle = 2;
  MachineBasicBlock *To = getTarget(Block, Loops, Dominators);
  Condition Hoisted(Block);
  if (!To || !Hoisted.find(*To, Dominators) ||
      IdleSlots(Block, /*IgnoresSlowUnits=*/true).count() < MinIdle ||
      !preservesPredicates(Block, *To))
    return false;
  FreePredicates Predicates(*To, Dominators);
  for (const MachineInstr &MI : Block) {
    if (!Hoisted.contains(MI))
      continue;
    if (!Predicates.fits(MI))
      return false;
    Predicates.take(MI);
  }
  const auto End = To->getFirstTerminator();
  for (MachineInstr &MI : make_early_inc_range(Block))
    if (Hoisted.contains(MI))
      To->splice(End, &Block, MI);
  return true;
}
