//===- SunkInstructions.cpp - Sink arithmetic to one side of a branch -----===//
//
// Moves arithmetic below a branch if only one successor uses the result. If
// that successor has other predecessors, the edge to it has to be split, which
// the option machine-sink-split allows.
//
//     %x = FRCPr %a             BRANCH %c, %bb.2
//     BRANCH %c, %bb.2        bb.1:
//   bb.1:                =>     %x = FRCPr %a
//     ... uses %x               ... uses %x
//   bb.2:                     bb.2:
//
// Off by default (enable-machine-sink): the issue slots before a branch are
// usually idle, and BranchFiller even hoists instructions into them.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Folds.h"
#include "CodeGen/Optimize/VectorSafeCSE.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/SplitBlock.h"
#include "Support/RegisteredOption.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::KGPU;

static cl::opt<bool> Sink("enable-machine-sink", cl::init(false), cl::Hidden,
                          cl::desc("Enable machine code sinking"));

namespace {

class Sinker {
public:
  explicit Sinker(MachineFunction &MF)
      : MRI(MF.getRegInfo()), TM(KGPUTargetMachine::get(MF)), Dominators(MF) {}
  bool sink(MachineBasicBlock &Block);

private:
  bool isCheapToSink(const MachineInstr &MI) const;
  MachineBasicBlock *findSuccToSinkTo(const MachineInstr &MI);
  bool isUsedOnlyOnEdge(const MachineInstr &MI, const MachineBasicBlock &To);
  MachineBasicBlock *splitEdgeToUses(MachineInstr &MI);

  const MachineRegisterInfo &MRI;
  const KGPUTargetMachine &TM;
  MachineDominatorTree Dominators;
};

} // namespace

/// Whether sinking \p MI doesn't extend the live ranges of too many operands.
/// That matters for initial values of the program, of which \p MI may use one.
bool Sinker::isCheapToSink(const MachineInstr &MI) const {
  const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
  return TII.shouldSink(MI) &&
         count_if(MI.uses(), [&](const auto &MO) {
           return MO.isReg() && MO.getReg().isVirtual() &&
                  KGPUInstrInfo::isFakeMove(*MRI.getVRegDef(MO.getReg()));
         }) < 2;
}

/// The block in which the operand has to be available: for a PHI, the incoming
/// one.
static const MachineBasicBlock &getUseBlock(const MachineOperand &Use) {
  const MachineInstr &User = *Use.getParent();
  return User.isPHI() ? *User.getOperand(User.getOperandNo(&Use) + 1).getMBB()
                      : *User.getParent();
}

/// Returns the successor that dominates all uses of \p MI and has no other
/// predecessor, or null.
MachineBasicBlock *Sinker::findSuccToSinkTo(const MachineInstr &MI) {
  const Register Result = MI.getOperand(0).getReg();
  for (MachineBasicBlock *Succ : MI.getParent()->successors())
    if (Succ->pred_size() == 1 && !TM.Preambles.isInPreamble(*Succ) &&
        all_of(MRI.use_nodbg_operands(Result), [&](const MachineOperand &Use) {
          return Dominators.dominates(Succ, &getUseBlock(Use));
        }))
      return Succ;
  return nullptr;
}

/// Whether a new block on the edge from \p MI to \p To would dominate all
/// uses: PHIs of \p To, for this edge, and if all other edges to \p To are
/// back edges, everything that \p To dominates.
bool Sinker::isUsedOnlyOnEdge(const MachineInstr &MI,
                              const MachineBasicBlock &To) {
  const MachineBasicBlock *From = MI.getParent();
  const bool OthersAreBackEdges =
      all_of(To.predecessors(), [&](const MachineBasicBlock *Pred) {
        return Pred == From || Dominators.dominates(&To, Pred);
      });
  return all_of(
      MRI.use_nodbg_operands(MI.getOperand(0).getReg()),
      [&](const MachineOperand &Use) {
        const MachineInstr &User = *Use.getParent();
        const MachineBasicBlock &UseBlock = getUseBlock(Use);
        return (User.isPHI() && User.getParent() == &To && &UseBlock == From) ||
               (OthersAreBackEdges && Dominators.dominates(&To, &UseBlock));
      });
}

/// Splits the edge towards all uses of \p MI, and returns the new block.
/// Returns null if there is no such edge, or if \p MI is cheaper than a jump.
MachineBasicBlock *Sinker::splitEdgeToUses(MachineInstr &MI) {
  MachineBasicBlock &Block = *MI.getParent();
  if (!getRegisteredOption<bool>("machine-sink-split") || MI.isAsCheapAsAMove())
    return nullptr;
  const auto To = find_if(Block.successors(), [&](MachineBasicBlock *Succ) {
    return Succ->pred_size() > 1 && !TM.Preambles.isInPreamble(*Succ) &&
           !Dominators.dominates(Succ, &Block) && isUsedOnlyOnEdge(MI, *Succ);
  });
  MachineBasicBlock *Target = To == Block.succ_end() ? nullptr : *To,
                    *New = Target ? splitEdge(Block, *Target) : nullptr;
  if (New)
    Dominators.recordSplitCriticalEdge(&Block, Target, New);
  return New;
}

bool Sinker::sink(MachineBasicBlock &Block) {
  if (Block.succ_size() < 2 || TM.Preambles.isInPreamble(Block) ||
      TM.Preambles.FakePreambleBlocks.count(&Block))
    return false;
  bool Changed = false;
  for (auto I = Block.rbegin(); I != Block.rend();) {
    MachineInstr &MI = *I++;
    if (!isInvariantArithmetic(MI) ||
        MRI.use_nodbg_empty(MI.getOperand(0).getReg()) || !isCheapToSink(MI))
      continue;
    MachineBasicBlock *To = findSuccToSinkTo(MI);
    if (!To)
      To = splitEdgeToUses(MI);
    if (!To)
      continue;
    for (MachineOperand &MO : MI.uses())
      if (MO.isReg() && MO.getReg().isVirtual())
        MI.getMF()->getRegInfo().clearKillFlags(MO.getReg());
    To->splice(To->getFirstNonPHI(), &Block, MI.getIterator());
    Changed = true;
  }
  return Changed;
}

bool KGPU::sinkInstructions(MachineFunction &MF) {
  if (!Sink || getRegisteredOption<bool>("disable-machine-sink"))
    return false;
  Sinker S(MF);
  bool Changed = false;
  // Top-down, so that instructions can sink through several blocks.
  for (MachineBasicBlock &Block : MF)
    Changed |= S.sink(Block);
  return Changed;
}
