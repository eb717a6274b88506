//===- LoopFrequencies.cpp - Set the branch probabilities of loops --------===//
//
// Instruction selection makes all successors of a block equally likely, so that
// loops would seem to execute twice. Spill weights depend on block frequencies,
// so this pass makes the successors in the loop 31 times as likely as the
// exits.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/RegAlloc/Prepare/BeforeAllocation.h"
#include "Passes.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace {
class LoopFrequencies : public MachineFunctionPass {
public:
  static char ID;
  LoopFrequencies() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineLoopInfo>();
    AU.addRequired<MachineDominatorTree>();
    AU.addPreserved<MachineDominatorTree>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};
} // namespace

char LoopFrequencies::ID;
INITIALIZE_PASS_BEGIN(LoopFrequencies, "kgpu-loop-frequencies",
                      "Set the branch probabilities of loops", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(LoopFrequencies, "kgpu-loop-frequencies",
                    "Set the branch probabilities of loops", false, false)

FunctionPass *llvm::createLoopFrequenciesPass() { return new LoopFrequencies; }

bool LoopFrequencies::runOnMachineFunction(MachineFunction &MF) {
  // LLVM assumes the same for branches in IR.
  constexpr unsigned InLoop = 31, Exit = 1;
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  for (MachineBasicBlock &MBB : MF) {
    const MachineLoop *Loop = Loops.getLoopFor(&MBB);
    if (!Loop || !Loop->isLoopExiting(&MBB))
      continue;
    const auto GetWeight = [&](const MachineBasicBlock *Succ) {
      return Loop->contains(Succ) ? InLoop : Exit;
    };
    const SmallVector<MachineBasicBlock *, 4> Succs(MBB.successors());
    unsigned Sum = 0;
    for (MachineBasicBlock *Succ : Succs) {
      Sum += GetWeight(Succ);
      MBB.removeSuccessor(Succ);
    }
    for (MachineBasicBlock *Succ : Succs)
      MBB.addSuccessor(Succ, {GetWeight(Succ), Sum});
  }
  return false;
}
