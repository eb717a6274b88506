//===- SunkInstructions.cpp - Values for one side of a branch -------------===//
//
// Off unless an option asks for it: the slots in front of a branch are mostly
// idle, and instructions of its sides move there.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/Flow/SunkInstructions.h"
#include "CodeGen/Optimize/EqualResults.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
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

/// The successor that all readers of \p MI lie behind; null if there is none,
/// or other ways lead there.
MachineBasicBlock *Sinker::findSide(const MachineInstr &MI) {
  const Register Result = MI.getOperand(0).getReg();
  for (MachineBasicBlock *Side : MI.getParent()->successors())
    if (Side->pred_size() == 1 && !TM.Preambles.isInPreamble(*Side) &&
        all_of(MRI.use_nodbg_operands(Result), [&](const MachineOperand &Use) {
          const MachineInstr &User = *Use.getParent();
          const MachineBasicBlock *At =
              User.isPHI()
                  ? User.getOperand(User.getOperandNo(&Use) + 1).getMBB()
                  : User.getParent();
          return Dominators.dominates(Side, At);
        }))
      return Side;
  return nullptr;
}

bool Sinker::sink(MachineBasicBlock &Block) {
  if (Block.succ_size() < 2 || TM.Preambles.isInPreamble(Block) ||
      TM.Preambles.FakePreambleBlocks.count(&Block))
    return false;
  bool Changed = false;
  for (auto I = Block.rbegin(); I != Block.rend();) {
    MachineInstr &MI = *I++;
    if (!isSteadyArithmetic(MI) ||
        MRI.use_nodbg_empty(MI.getOperand(0).getReg()) || !isCheapToSink(MI))
      continue;
    MachineBasicBlock *Side = findSide(MI);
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
