//===- LoopFrequencies.cpp - Loops run more often than once ---------------===//
//
// Selection leaves all paths out of a block equally likely, and so a loop would
// seem to run twice. The allocator decides by frequencies what it spills: tell
// it that a loop mostly goes on.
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
                      "Loop frequencies for KGPU", false, false)
INITIALIZE_PASS_DEPENDENCY(MachineLoopInfo)
INITIALIZE_PASS_END(LoopFrequencies, "kgpu-loop-frequencies",
                    "Loop frequencies for KGPU", false, false)

FunctionPass *llvm::createLoopFrequenciesPass() { return new LoopFrequencies; }

bool LoopFrequencies::runOnMachineFunction(MachineFunction &MF) {
  // What LLVM assumes of branches in IR.
  constexpr unsigned GoesOn = 31, Leaves = 1;
  const auto &Loops = getAnalysis<MachineLoopInfo>();
  for (MachineBasicBlock &MBB : MF) {
    const MachineLoop *Loop = Loops.getLoopFor(&MBB);
    if (!Loop || !Loop->isLoopExiting(&MBB))
      continue;
    const auto GetWeight = [&](const MachineBasicBlock *Next) {
      return Loop->contains(Next) ? GoesOn : Leaves;
    };
    const SmallVector<MachineBasicBlock *, 4> Nexts(MBB.successors());
    unsigned Sum = 0;
    for (MachineBasicBlock *Next : Nexts) {
      Sum += GetWeight(Next);
      MBB.removeSuccessor(Next);
    }
    for (MachineBasicBlock *Next : Nexts)
      MBB.addSuccessor(Next, {GetWeight(Next), Sum});
  }
  return false;
}
