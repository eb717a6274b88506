//===- SunkInstructions.cpp - Values for one side of a branch (sinking) ---===//
//
// Off unless an option asks for it: the slots in front of a branch are mostly
// idle, and instructions of its sides move there.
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
  MachineBasicBlock *findSide(const MachineInstr &MI);
  bool isNeededOnlyOnPath(const MachineInstr &MI, const MachineBasicBlock &To);
  MachineBasicBlock *makeSide(MachineInstr &MI);

  const MachineRegisterInfo &MRI;
  const KGPUTargetMachine &TM;
  MachineDominatorTree Dominators;
};

} // namespace

/// Values that a program starts with would live longer.
bool Sinker::isCheapToSink(const MachineInstr &MI) const {
  const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
  return TII.shouldSink(MI) &&
         count_if(MI.uses(), [&](const auto &MO) {
           return MO.isReg() && MO.getReg().isVirtual() &&
                  KGPUInstrInfo::isFakeMove(*MRI.getVRegDef(MO.getReg()));
         }) < 2;
}

/// The block in which \p Use needs its value.
static const MachineBasicBlock &getPlace(const MachineOperand &Use) {
  const MachineInstr &User = *Use.getParent();
  return User.isPHI() ? *User.getOperand(User.getOperandNo(&Use) + 1).getMBB()
                      : *User.getParent();
}

/// The successor that all readers of \p MI lie behind; null if there is none,
/// or other paths lead there.
MachineBasicBlock *Sinker::findSide(const MachineInstr &MI) {
  const Register Result = MI.getOperand(0).getReg();
  for (MachineBasicBlock *Side : MI.getParent()->successors())
    if (Side->pred_size() == 1 && !TM.Preambles.isInPreamble(*Side) &&
        all_of(MRI.use_nodbg_operands(Result), [&](const MachineOperand &Use) {
          return Dominators.dominates(Side, &getPlace(Use));
        }))
      return Side;
  return nullptr;
}

/// Whether a block between that of \p MI and \p To could compute it for all
/// readers: the joins in \p To, and if others only come back there, all that
/// is behind it.
bool Sinker::isNeededOnlyOnPath(const MachineInstr &MI,
                                const MachineBasicBlock &To) {
  const MachineBasicBlock *From = MI.getParent();
  const bool OthersComeBack =
      all_of(To.predecessors(), [&](const MachineBasicBlock *Before) {
        return Before == From || Dominators.dominates(&To, Before);
      });
  return all_of(MRI.use_nodbg_operands(MI.getOperand(0).getReg()),
                [&](const MachineOperand &Use) {
                  const MachineInstr &User = *Use.getParent();
                  const MachineBasicBlock &Place = getPlace(Use);
                  return (User.isPHI() && User.getParent() == &To &&
                          &Place == From) ||
                         (OthersComeBack && Dominators.dominates(&To, &Place));
                });
}

/// A new block on the path to all readers of \p MI; null where none is worth
/// its jump.
MachineBasicBlock *Sinker::makeSide(MachineInstr &MI) {
  MachineBasicBlock &Block = *MI.getParent();
  if (!getRegisteredOption<bool>("machine-sink-split") || MI.isAsCheapAsAMove())
    return nullptr;
  const auto To = find_if(Block.successors(), [&](MachineBasicBlock *Next) {
    return Next->pred_size() > 1 && !TM.Preambles.isInPreamble(*Next) &&
           !Dominators.dominates(Next, &Block) && isNeededOnlyOnPath(MI, *Next);
  });
  MachineBasicBlock *Target = To == Block.succ_end() ? nullptr : *To,
                    *New = Target ? splitPath(Block, *Target) : nullptr;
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
    MachineBasicBlock *Side = findSide(MI);
    if (!Side)
      Side = makeSide(MI);
    if (!Side)
      continue;
    for (MachineOperand &MO : MI.uses())
      if (MO.isReg() && MO.getReg().isVirtual())
        MI.getMF()->getRegInfo().clearKillFlags(MO.getReg());
    Side->splice(Side->getFirstNonPHI(), &Block, MI.getIterator());
    Changed = true;
  }
  return Changed;
}

bool KGPU::sinkInstructions(MachineFunction &MF) {
  if (!Sink || getRegisteredOption<bool>("disable-machine-sink"))
    return false;
  Sinker S(MF);
  bool Changed = false;
  // What moved may move on.
  for (MachineBasicBlock &Block : MF)
    Changed |= S.sink(Block);
  return Changed;
}
