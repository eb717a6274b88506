//===- IterationVerifier.cpp - Verify that iterations end at the latch ----===//
//
// After divergence, the lanes at the lowest address run first. So if the lanes
// of a loop communicate, lanes that start another iteration have to wait at the
// end of the current one, in the latch, which is the last block of the loop
// (see LoopGates.h). This pass verifies that only latches branch to the header,
// and reports an error otherwise: locks would hang, and ballots would count the
// wrong lanes.
//
//   correct:                               wrong:
//   start:  ...                            start:  ...
//           branch %found                          branch %start, if not found
//           jump %next                     found:  release the lock
//   found:  release the lock                       jump %exit
//           jump %exit
//   next:   jump %start
//
// The latches are marked in IR (Mark::ReconvergingLatch), and the machine code
// of each block still names its IR block.
//
//===----------------------------------------------------------------------===//

#include "CodeGen/Late/AfterAllocation.h"
#include "IR/Metadata/Marks.h"
#include "Passes.h"
#include "Support/Recovery.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/CFG.h"

using namespace llvm;

namespace {

class IterationVerifier : public MachineFunctionPass {
public:
  static inline char ID = 0;
  IterationVerifier() : MachineFunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
};

} // namespace

INITIALIZE_PASS(IterationVerifier, "kgpu-iteration-verifier",
                "Verify that iterations end at the latch", false, false)

FunctionPass *llvm::createIterationVerifierPass() {
  return new IterationVerifier;
}

/// The blocks of the IR in their order, as far as they have been visited.
using BlockIndexes = DenseMap<const BasicBlock *, size_t>;

/// Returns the machine code of the blocks in \p Indexes from index \p Header
/// on.
static SmallVector<const MachineBasicBlock *, 16>
findIteration(const MachineFunction &MF, const BlockIndexes &Indexes,
              size_t Header) {
  SmallVector<const MachineBasicBlock *, 16> Iteration;
  for (const MachineBasicBlock &Block : MF) {
    const auto Found = Indexes.find(Block.getBasicBlock());
    if (Found != Indexes.end() && Found->second >= Header)
      Iteration.push_back(&Block);
  }
  return Iteration;
}

bool IterationVerifier::runOnMachineFunction(MachineFunction &MF) {
  BlockIndexes Indexes;
  // Loops may share a header. The inner one ends first, so that its latch is
  // known here already.
  SmallPtrSet<const MachineBasicBlock *, 8> Latches;
  for (const BasicBlock &Block : MF.getFunction()) {
    Indexes.insert({&Block, Indexes.size()});
    if (!Block.getTerminator()->hasMetadata(KGPU::Mark::ReconvergingLatch))
      continue;
    for (const BasicBlock *Header : successors(&Block)) {
      const auto Found = Indexes.find(Header);
      if (Found == Indexes.end())
        continue;
      const auto Iteration = findIteration(MF, Indexes, Found->second);
      if (Iteration.empty())
        continue;
      Latches.insert(Iteration.back());
      if (any_of(Iteration, [&](const MachineBasicBlock *Pred) {
            return Pred->isSuccessor(Iteration.front()) && !Latches.count(Pred);
          }))
        KCLC_UNREACHABLE("a lane that begins its next iteration too early");
    }
  }
  return false;
}
