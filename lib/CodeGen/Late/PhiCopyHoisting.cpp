//===- PhiCopyHoisting.cpp - Copies in front of a branch (if-conversion) --===//
//
// Where blocks meet, allocation copies values on the paths to them, and some
// paths are a block for such copies alone. Where nobody misses what they
// overwrite, all lanes make the copies in front of the branch, and those that
// would have gone through the block go straight on.
//
// Without this, real programs take 0.1 % longer, and a prefix sum of columns
// 20 %.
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
    KGPU::keepFlowAnalyses(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char PhiCopyHoisting::ID = 0;
INITIALIZE_PASS_BEGIN(PhiCopyHoisting, "kgpu-phi-copy-hoisting",
                      "Copies in front of a branch", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(PhiCopyHoisting, "kgpu-phi-copy-hoisting",
                    "Copies in front of a branch", false, false)

FunctionPass *llvm::createPhiCopyHoistingPass() { return new PhiCopyHoisting; }

/// Whether \p Block does nothing but copy registers that \p Other, the other
/// path from the same branch, has no use for.
static bool canCopyEarly(const MachineBasicBlock &Block,
                         const MachineBasicBlock &Other) {
  bool Copies = false;
  for (const MachineInstr &MI : Block) {
    if (MI.isDebugInstr() || MI.getOpcode() == KGPU::JUMP)
      continue;
    if (!InstrKind(MI).is(KGPU::FMOVrr, KGPU::HFMOVrr) ||
        !KGPU::onlyComputesForLanes(MI) || KGPU::overwritesNeeded(MI, Other))
      return false;
    Copies = true;
  }
  return Copies;
}

/// Moves the copies of \p Block, and lets the branch lead around it.
static bool copyEarly(MachineBasicBlock &Block, const MachineLoopInfo &Loops) {
  if (Block.pred_size() != 1 || Block.succ_size() != 1 ||
      Block.hasAddressTaken())
    return false;
  MachineBasicBlock &Before = **Block.pred_begin(), &To = **Block.succ_begin();
  const TargetInstrInfo &TII =
      *Block.getParent()->getSubtarget().getInstrInfo();
  MachineBasicBlock *Then = nullptr, *Else = nullptr;
  SmallVector<MachineOperand, 6> Condition;
  if (Before.succ_size() != 2 || &To == &Block ||
      Loops.getLoopFor(&Before) != Loops.getLoopFor(&Block) ||
      TII.analyzeBranch(Before, Then, Else, Condition) || Condition.empty())
    return false;
  const MachineBasicBlock *Other = *Before.succ_begin() == &Block
                                       ? *std::next(Before.succ_begin())
                                       : *Before.succ_begin();
  if (!canCopyEarly(Block, *Other))
    return false;
  const auto Branch = Before.getFirstTerminator();
  for (MachineInstr &MI : make_early_inc_range(Block))
    if (MI.getOpcode() != KGPU::JUMP)
      MI.moveBefore(&*Branch);
  LivePhysRegs Live;
  Block.clearLiveIns();
  computeAndAddLiveIns(Live, Block);
  // A path that just follows the branch keeps its jump. So does one back, which
  // lanes take only when the others have come to its place.
  const bool LeadsBack = To.getNumber() <= Block.getNumber();
  if (!LeadsBack && (Then == &Block || Else == &Block)) {
    Before.ReplaceUsesOfBlockWith(&Block, &To);
    Block.removeSuccessor(&To);
    Block.eraseFromParent();
  }
  return true;
}

bool PhiCopyHoisting::runOnMachineFunction(MachineFunction &MF) {
  if (!Enable || !KGPU::listsLiveRegisters(MF))
    return false;
  MF.RenumberBlocks();
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  const auto &Preambles = KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  for (MachineBasicBlock &Block : make_early_inc_range(MF))
    Changed |= !Preambles.isInPreamble(Block) &&
               !Preambles.FakePreambleBlocks.count(&Block) &&
               copyEarly(Block, Loops);
  if (Changed)
    KGPU::updateFlowAnalyses(*this, MF);
  return Changed;
}
