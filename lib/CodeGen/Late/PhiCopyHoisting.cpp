//===- PhiCopyHoisting.cpp - Hoist PHI copies (partial if-conversion) -----===//
//
// PHI elimination puts copies into the predecessors of a join, and some of
// these blocks contain only copies. If their results are dead in the other
// successor of the branch, this pass hoists the copies above the branch, where
// all lanes execute them. The empty block is then removed, if the branch jumps
// to it:
//
//   BRANCH $p0_0, %bb.2              $r1_0 = FMOVrr $r0_1
// bb.1:                              BRANCH $p0_0, %bb.3
//   $r1_0 = IADDri $r0_1, 3        bb.1:
//   JUMP %bb.3                =>     $r1_0 = IADDri $r0_1, 3
// bb.2:                              JUMP %bb.3
//   $r1_0 = FMOVrr $r0_1           bb.3:
// bb.3:
//
// An empty block remains if the branch falls through to it, or if it is the
// latch of a loop.
//
// Without this, real programs run 0.1 % longer, and a prefix sum of columns
// runs 20 % longer.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/FlowAnalyses.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "Passes.h"
#include "llvm/CodeGen/LivePhysRegs.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/InitializePasses.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool>
    Enable("partial-if-conv", cl::init(true), cl::Hidden,
           cl::desc("Do partial if-conversion for small BB for PHI handling"));

namespace llvm {
class PhiCopyHoisting : public MachineFunctionPass {
public:
  static char ID;
  PhiCopyHoisting() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    KGPU::preserveFlowAnalyses(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char PhiCopyHoisting::ID = 0;
INITIALIZE_PASS_BEGIN(PhiCopyHoisting, "kgpu-phi-copy-hoisting",
                      "Hoist PHI copies above the branch", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(PhiCopyHoisting, "kgpu-phi-copy-hoisting",
                    "Hoist PHI copies above the branch", false, false)

FunctionPass *llvm::createPhiCopyHoistingPass() { return new PhiCopyHoisting; }

/// Whether \p Block contains only copies, to registers that are dead in
/// \p Other, the other successor of the branch.
static bool canHoistCopies(const MachineBasicBlock &Block,
                           const MachineBasicBlock &Other) {
  bool HasCopy = false;
  for (const MachineInstr &MI : Block) {
    if (MI.isDebugInstr() || MI.getOpcode() == KGPU::JUMP)
      continue;
    if (!InstrKind(MI).is(KGPU::FMOVrr, KGPU::HFMOVrr) ||
        !KGPU::isSpeculatableAfterRA(MI) || KGPU::clobbersLiveIn(MI, Other))
      return false;
    HasCopy = true;
  }
  return HasCopy;
}

/// Hoists the copies of \p Block, and removes the empty block if the branch
/// jumps to it.
static bool hoistCopies(MachineBasicBlock &Block,
                        const MachineLoopInfo &Loops) {
  if (Block.pred_size() != 1 || Block.succ_size() != 1 ||
      Block.hasAddressTaken())
    return false;
  MachineBasicBlock &Head = **Block.pred_begin(), &Succ = **Block.succ_begin();
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  MachineBasicBlock *Then = nullptr, *Else = nullptr;
  SmallVector<MachineOperand, 6> Condition;
  if (Head.succ_size() != 2 || &Succ == &Block ||
      Loops.getLoopFor(&Head) != Loops.getLoopFor(&Block) ||
      TII.analyzeBranch(Head, Then, Else, Condition) || Condition.empty())
    return false;
  const MachineBasicBlock *Other = *Head.succ_begin() == &Block
                                       ? *std::next(Head.succ_begin())
                                       : *Head.succ_begin();
  if (!canHoistCopies(Block, *Other))
    return false;
  const auto Branch = Head.getFirstTerminator();
  for (MachineInstr &MI : make_early_inc_range(Block))
    if (MI.getOpcode() != KGPU::JUMP)
      MI.moveBefore(&*Branch);
  LivePhysRegs Live;
  Block.clearLiveIns();
  computeAndAddLiveIns(Live, Block);
  // A fall-through block is kept, and BlockThreading removes its jump if
  // possible. A latch is kept, since lanes have to wait there for the others of
  // the iteration.
  const bool IsLatch = Succ.getNumber() <= Block.getNumber();
  if (!IsLatch && (Then == &Block || Else == &Block)) {
    Head.ReplaceUsesOfBlockWith(&Block, &Succ);
    Block.removeSuccessor(&Succ);
    Block.eraseFromParent();
  }
  return true;
}

bool PhiCopyHoisting::runOnMachineFunction(MachineFunction &MF) {
  if (!Enable || !KGPU::hasCompleteLiveIns(MF))
    return false;
  MF.RenumberBlocks();
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  const auto &Preambles = KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  for (MachineBasicBlock &Block : make_early_inc_range(MF))
    Changed |= !Preambles.isInPreamble(Block) &&
               !Preambles.FakePreambleBlocks.count(&Block) &&
               hoistCopies(Block, Loops);
  if (Changed)
    KGPU::updateFlowAnalyses(*this, MF);
  return Changed;
}
