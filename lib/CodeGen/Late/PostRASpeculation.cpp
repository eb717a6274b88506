//===- PostRASpeculation.cpp - Hoist arithmetic above branches ------------===//
//
// A branch waits for its condition. The idle slots before it are filled with
// arithmetic from its successors, such as constants for PHIs, if the results
// are dead in the other successor:
//
//   $p0_0 = UCMP32ri $r0_0, 9, 0, 1         $p0_0 = UCMP32ri $r0_0, 9, 0, 1
//   BRANCH $p0_0, %bb.2, 1                  $r1_0 = IMOVri 5, 1
// bb.1:                                =>   BRANCH $p0_0, %bb.2, 1
//   $r1_0 = IMOVri 5, 1                   bb.1:
//
// Blocks with other predecessors keep their code, and so do those after a loop.
// BranchFiller does the same before register allocation.
//
// Without this, real programs run 0.1 to 0.4 % longer, and some kernels 7 %.
// But as many other kernels run faster, by up to 10 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Schedule/IdleSlots.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "Passes.h"
#include "Support/CFGAnalyses.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/InitializePasses.h"

using namespace llvm;

namespace llvm {
class PostRASpeculation : public MachineFunctionPass {
public:
  static char ID;
  PostRASpeculation() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    KGPU::setPreservesCFG(AU);
    AU.addRequired<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char PostRASpeculation::ID = 0;
INITIALIZE_PASS_BEGIN(PostRASpeculation, "kgpu-post-ra-speculation",
                      "Hoist arithmetic above branches", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(PostRASpeculation, "kgpu-post-ra-speculation",
                    "Hoist arithmetic above branches", false, false)

FunctionPass *llvm::createPostRASpeculationPass() {
  return new PostRASpeculation;
}

/// How many instructions of a successor may be skipped. Bounds compile time:
/// later instructions rarely extend the wait.
static constexpr unsigned MaxSkipped = 16;

/// The latency of an ALU result for any use.
static constexpr unsigned MaxALULatency = 6;

/// All registers that \p MI defines, also implicitly.
static SmallVector<MCRegister, 4> getDefs(const MachineInstr &MI) {
  SmallVector<MCRegister, 4> Defs;
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.isDef() && MO.getReg())
      Defs.push_back(MO.getReg().asMCReg());
  return Defs;
}

/// Whether \p MI can move above all \p Skipped instructions.
static bool canMoveAbove(const MachineInstr &MI,
                         ArrayRef<const MachineInstr *> Skipped) {
  return all_of(Skipped, [&](const MachineInstr *Other) {
    return KGPU::canSwap(*Other, MI);
  });
}

/// Counts the instructions at the end of \p Block that \p MI can move above.
static unsigned countMovable(const MachineInstr &MI,
                             const MachineBasicBlock &Block) {
  unsigned Count = 0;
  for (auto I = Block.getFirstTerminator();
       I != Block.begin() && Count < MaxALULatency;) {
    if ((--I)->isDebugInstr())
      continue;
    if (KGPUInstrInfo::getInstrClass(*I) == KIC_SYNC || !KGPU::canSwap(*I, MI))
      break;
    ++Count;
  }
  return Count;
}

/// Whether \p Block loads into a register that \p Hoisted defines, too soon
/// after it: \p Passed cycles are between that and the block. The load would
/// have to wait for the write.
static bool isSoonLoaded(const MachineBasicBlock &Block,
                         const MachineInstr &Hoisted, unsigned Passed) {
  for (const MachineInstr &MI : Block) {
    if (Passed >= MaxALULatency)
      return false;
    if (any_of(getDefs(Hoisted), [&](MCRegister Reg) {
          return KGPU::mayAccess(MI, Reg, KGPU::RegisterAccess::Write);
        }))
      return KGPUInstrInfo::isLDST(MI) ||
             KGPUInstrInfo::isTextureInstruction(MI);
    // Fences and barriers don't add to the distance.
    Passed +=
        !MI.isDebugInstr() && KGPUInstrInfo::getInstrClass(MI) != KIC_SYNC;
  }
  return false;
}

/// Hoists instructions of \p Succ to the end of \p Block, unless \p Other, the
/// other successor, needs the overwritten registers.
static bool hoistInto(MachineBasicBlock &Succ, const MachineBasicBlock &Other,
                      MachineBasicBlock &Block, KGPU::IdleSlots &Idle) {
  const auto Branch = Block.getFirstTerminator();
  SmallVector<const MachineInstr *, MaxSkipped> Skipped;
  bool Changed = false;
  for (MachineInstr &MI : make_early_inc_range(Succ)) {
    if (MI.isTerminator() || MI.isCall() || !Idle.count() ||
        Skipped.size() == MaxSkipped)
      break;
    if (MI.isDebugInstr())
      continue;
    if (!KGPU::isSpeculatableAfterRA(MI) || KGPU::clobbersLiveIn(MI, Other) ||
        !KGPU::canSwap(*Branch, MI) || !canMoveAbove(MI, Skipped) ||
        isSoonLoaded(
            Other, MI,
            std::max(Idle.countAtEnd() + countMovable(MI, Block), 1u)) ||
        !Idle.take(MI, /*IsNeeded=*/false)) {
      Skipped.push_back(&MI);
      continue;
    }
    MI.clearKillInfo();
    MI.moveBefore(&*Branch);
    for (const MCRegister Reg : getDefs(MI))
      Succ.addLiveIn(Reg);
    Changed = true;
  }
  if (Changed)
    Succ.sortUniqueLiveIns();
  return Changed;
}

bool PostRASpeculation::runOnMachineFunction(MachineFunction &MF) {
  if (!KGPU::hasCompleteLiveIns(MF))
    return false;
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  const auto &Preambles = KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF) {
    if (Block.succ_size() != 2 || Preambles.isInPreamble(Block) ||
        Preambles.FakePreambleBlocks.count(&Block))
      continue;
    Optional<KGPU::IdleSlots> Idle; // Built on demand.
    MachineBasicBlock *const Succs[] = {*Block.succ_begin(),
                                        *std::next(Block.succ_begin())};
    for (const unsigned N : {0, 1}) {
      // Code after a loop would run in every iteration.
      if (Succs[N]->pred_size() != 1 ||
          Loops.getLoopDepth(Succs[N]) < Loops.getLoopDepth(&Block))
        continue;
      if (!Idle)
        Idle.emplace(Block, /*IgnoresSlowUnits=*/true, /*KeepsOrder=*/true);
      Changed |= hoistInto(*Succs[N], *Succs[!N], Block, *Idle);
    }
  }
  return Changed;
}
