//===- PostRASpeculation.cpp - Work for a branch that waits (speculation) -===//
//
// Constants that paths bring along, and what allocation has left behind a
// branch, go in front of it where that costs nothing: the branch waits for its
// condition, and the other path has no use for the register.
//
//   $p0_0 = UCMP32ri $r0_0, 9, 0, 1         $p0_0 = UCMP32ri $r0_0, 9, 0, 1
//   BRANCH $p0_0, %bb.2, 1                  $r1_0 = IMOVri 5, 1
// bb.1:                                =>   BRANCH $p0_0, %bb.2, 1
//   $r1_0 = IMOVri 5, 1                   bb.1:
//
// Without this, real programs take 0.1 to 0.4 % longer, and single kernels 7 %;
// as many others are faster, by up to 10 %.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "CodeGen/Schedule/IdleSlots.h"
#include "CodeGen/Schedule/InstructionOrder.h"
#include "CodeGen/Target/KGPUInstrInfo.h"
#include "CodeGen/Target/KGPUTargetMachine.h"
#include "CodeGen/Target/Registers/KGPURegisterInfo.h"
#include "Passes.h"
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
    AU.setPreservesCFG();
    AU.addRequired<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace llvm

char PostRASpeculation::ID = 0;
INITIALIZE_PASS_BEGIN(PostRASpeculation, "kgpu-post-ra-speculation",
                      "Arithmetic for branches that wait", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(PostRASpeculation, "kgpu-post-ra-speculation",
                    "Arithmetic for branches that wait", false, false)

FunctionPass *llvm::createPostRASpeculationPass() {
  return new PostRASpeculation;
}

/// Bounds the time for long blocks: what comes later waits for less.
static constexpr unsigned MostTried = 16;

/// After so many the result of arithmetic is in its register for everybody.
static constexpr unsigned ArithmeticCycles = 6;

/// Also those that the instruction writes without naming them as its result.
static SmallVector<MCRegister, 4> getResults(const MachineInstr &MI) {
  SmallVector<MCRegister, 4> Results;
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.isDef() && MO.getReg())
      Results.push_back(MO.getReg().asMCReg());
  return Results;
}

/// Whether \p MI can run before those of its block that are \p Left there.
static bool canPass(const MachineInstr &MI,
                    ArrayRef<const MachineInstr *> Left) {
  return all_of(Left, [&](const MachineInstr *Other) {
    return KGPU::canSwap(*Other, MI);
  });
}

/// Instructions at the end of \p Block that \p MI can run before.
static unsigned countPassed(const MachineInstr &MI,
                            const MachineBasicBlock &Block) {
  unsigned Passed = 0;
  for (auto I = Block.getFirstTerminator();
       I != Block.begin() && Passed < ArithmeticCycles;) {
    if ((--I)->isDebugInstr())
      continue;
    if (KGPUInstrInfo::getInstrClass(*I) == KIC_SYNC || !KGPU::canSwap(*I, MI))
      break;
    ++Passed;
  }
  return Passed;
}

/// Whether \p Block soon fetches something else into a register that \p Early
/// writes \p Passed cycles before the block. The fetch would wait for that.
static bool isSoonFetched(const MachineBasicBlock &Block,
                          const MachineInstr &Early, unsigned Passed) {
  for (const MachineInstr &MI : Block) {
    if (Passed >= ArithmeticCycles)
      return false;
    if (any_of(getResults(Early), [&](MCRegister Reg) {
          return KGPU::mayAccess(MI, Reg, KGPU::RegisterAccess::Write);
        }))
      return KGPUInstrInfo::isLDST(MI) ||
             KGPUInstrInfo::isTextureInstruction(MI);
    // Fences and barriers take none that count.
    Passed +=
        !MI.isDebugInstr() && KGPUInstrInfo::getInstrClass(MI) != KIC_SYNC;
  }
  return false;
}

/// Moves what \p Next begins with to the end of \p Block, unless \p Other, the
/// second path from there, needs the registers.
static bool moveUp(MachineBasicBlock &Next, const MachineBasicBlock &Other,
                   MachineBasicBlock &Block, KGPU::IdleSlots &Idle) {
  const auto Branch = Block.getFirstTerminator();
  SmallVector<const MachineInstr *, MostTried> Left;
  bool Changed = false;
  for (MachineInstr &MI : make_early_inc_range(Next)) {
    if (MI.isTerminator() || MI.isCall() || !Idle.count() ||
        Left.size() == MostTried)
      break;
    if (MI.isDebugInstr())
      continue;
    if (!KGPU::onlyComputesForLanes(MI) || KGPU::overwritesNeeded(MI, Other) ||
        !KGPU::canSwap(*Branch, MI) || !canPass(MI, Left) ||
        isSoonFetched(
            Other, MI,
            std::max(Idle.countAtEnd() + countPassed(MI, Block), 1u)) ||
        !Idle.take(MI, /*IsNeeded=*/false)) {
      Left.push_back(&MI);
      continue;
    }
    MI.clearKillInfo();
    MI.moveBefore(&*Branch);
    for (const MCRegister Reg : getResults(MI))
      Next.addLiveIn(Reg);
    Changed = true;
  }
  if (Changed)
    Next.sortUniqueLiveIns();
  return Changed;
}

bool PostRASpeculation::runOnMachineFunction(MachineFunction &MF) {
  if (!KGPU::listsLiveRegisters(MF))
    return false;
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  const auto &Preambles = KGPUTargetMachine::get(MF).Preambles;
  bool Changed = false;
  for (MachineBasicBlock &Block : MF) {
    if (Block.succ_size() != 2 || Preambles.isInPreamble(Block) ||
        Preambles.FakePreambleBlocks.count(&Block))
      continue;
    Optional<KGPU::IdleSlots> Idle; // once somebody could use them
    MachineBasicBlock *const Paths[] = {*Block.succ_begin(),
                                        *std::next(Block.succ_begin())};
    for (const unsigned N : {0, 1}) {
      // What follows a loop would be computed in every iteration.
      if (Paths[N]->pred_size() != 1 ||
          Loops.getLoopDepth(Paths[N]) < Loops.getLoopDepth(&Block))
        continue;
      if (!Idle)
        Idle.emplace(Block, /*IgnoresSlowUnits=*/true, /*KeepsOrder=*/true);
      Changed |= moveUp(*Paths[N], *Paths[!N], Block, *Idle);
    }
  }
  return Changed;
}
