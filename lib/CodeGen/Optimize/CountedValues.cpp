//===- CountedValues.cpp - Counters that are read behind their loop -------===//
//
// "while (a[i] < x) i++;" leaves i as it was before its last step, which has
// been taken when the loop ends. Both numbers would live at once, and cost a
// copy in every iteration. One subtraction behind the loop is cheaper.
//
//   bb.1:                                       bb.1:
//     %i = PHI %start, %bb.0, %next, %bb.1        ... the same ...
//     %x = ILOADg %i                        =>  bb.2:
//     %next = IADDri %i, 4                        %found = IADDri %next, -4
//     ...                                         ISTOREg %p, 0, %found
//   bb.2:
//     ISTOREg %p, 0, %i
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Optimize/PeepholeOptimizer.h"
#include "CodeGen/State/RegisterHints.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/ModifierWord.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace llvm::KGPU;

namespace llvm {
class CountedValues : public MachineFunctionPass {
public:
  static char ID;
  CountedValues() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char CountedValues::ID;
INITIALIZE_PASS_BEGIN(CountedValues, "kgpu-counted-values",
                      "Counters that are read behind their loop", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(CountedValues, "kgpu-counted-values",
                    "Counters that are read behind their loop", false, false)

FunctionPass *llvm::createCountedValuesPass() { return new CountedValues; }

/// The addition of a constant that gives \p Counter its value for the next
/// iteration, in the last block of the loop; null for anything else.
static MachineInstr *getStep(const MachineInstr &Counter,
                             const MachineBasicBlock &Last) {
  const MachineRegisterInfo &MRI = Counter.getMF()->getRegInfo();
  MachineInstr *Step = nullptr;
  for (unsigned I = 1; I < Counter.getNumOperands(); I += 2)
    if (Counter.getOperand(I + 1).getMBB() == &Last)
      Step = MRI.getVRegDef(Counter.getOperand(I).getReg());
  while (Step && Step->isCopy() && Step->getOperand(1).getReg().isVirtual())
    Step = MRI.getVRegDef(Step->getOperand(1).getReg());
  if (!Step || Step->getParent() != &Last || Step->getOpcode() != IADDri ||
      KGPUInstrInfo::getModifierVal(*Step) != Mod::Default ||
      !Step->getOperand(1).isReg() ||
      Step->getOperand(1).getReg() != Counter.getOperand(0).getReg() ||
      !Step->getOperand(2).isImm())
    return nullptr;
  return Step;
}

/// Whether somebody in the loop wants the old number when the new one is known.
static bool isReadBehind(Register Value, const MachineInstr &Step) {
  return any_of(
      make_range(std::next(Step.getIterator()), Step.getParent()->instr_end()),
      [&](const MachineInstr &MI) {
        return !MI.isDebugInstr() && MI.readsVirtualRegister(Value);
      });
}

/// Takes the last step of \p Counter back in \p Exit, for those who read it
/// from there on.
static bool countBack(MachineInstr &Counter, const MachineLoop &Loop,
                      MachineBasicBlock &Last, MachineBasicBlock &Exit) {
  MachineRegisterInfo &MRI = Counter.getMF()->getRegInfo();
  const Register Value = Counter.getOperand(0).getReg();
  MachineInstr *Step = getStep(Counter, Last);
  if (!Step || KGPURI::isBound(MRI, Value) ||
      !isInt<11>(-Step->getOperand(2).getImm()))
    return false;
  SmallVector<MachineOperand *, 4> Behind;
  for (MachineOperand &Use : MRI.use_nodbg_operands(Value)) {
    const MachineInstr &User = *Use.getParent();
    if (Loop.contains(User.getParent()))
      continue;
    if (User.isPHI() && User.getParent() == &Exit)
      return false;
    Behind.push_back(&Use);
  }
  if (Behind.empty() || isReadBehind(Value, *Step))
    return false;
  const TargetInstrInfo &TII = *Counter.getMF()->getSubtarget().getInstrInfo();
  const Register Found = MRI.createVirtualRegister(MRI.getRegClass(Value));
  BuildMI(Exit, Exit.getFirstNonPHI(), Step->getDebugLoc(), TII.get(IADDri),
          Found)
      .addReg(Step->getOperand(0).getReg())
      .addImm(-Step->getOperand(2).getImm())
      .addImm(Mod::Default);
  MRI.clearKillFlags(Step->getOperand(0).getReg());
  for (MachineOperand *Use : Behind)
    Use->setReg(Found);
  return true;
}

bool CountedValues::runOnMachineFunction(MachineFunction &MF) {
  const MachineLoopInfo &Loops = getAnalysis<MachineLoopInfo>();
  bool Changed = false;
  for (MachineBasicBlock &Block : MF) {
    const MachineLoop *Loop = Loops.getLoopFor(&Block);
    if (!Loop || Loop->getHeader() != &Block)
      continue;
    MachineBasicBlock *Last = Loop->getLoopLatch(),
                      *Exit = Loop->getExitBlock();
    if (!Last || !Exit || Loop->getExitingBlock() != Last ||
        Exit->pred_size() != 1)
      continue;
    for (MachineInstr &Phi : Block.phis())
      Changed |= countBack(Phi, *Loop, *Last, *Exit);
  }
  return Changed;
}
