//===- IterationVerifier.cpp - Where lanes begin their next iteration -----===//
//
// Of the lanes that have parted, those at the lowest address run first. In a
// loop whose lanes notice each other, those that go on must therefore wait for
// the others at the end of the iteration (see LoopGates.h). A pass that lets
// them branch back from further up makes locks hang and ballots count the wrong
// lanes:
//
//   start:  ...                            start:  ...
//           branch %found                          branch %start, if not found
//           jump %next                     found:  release the lock
//   found:  release the lock                       jump %behind
//           jump %behind
//   next:   jump %start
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
                "Where lanes begin their next iteration", false, false)

FunctionPass *llvm::createIterationVerifierPass() {
  return new IterationVerifier;
}

using Places = DenseMap<const BasicBlock *, size_t>;

/// The machine code of \p Known blocks from \p Start on.
static SmallVector<const MachineBasicBlock *, 16>
findIteration(const MachineFunction &MF, const Places &Known, size_t Start) {
  SmallVector<const MachineBasicBlock *, 16> Iteration;
  for (const MachineBasicBlock &Block : MF) {
    const auto Source = Known.find(Block.getBasicBlock());
    if (Source != Known.end() && Source->second >= Start)
      Iteration.push_back(&Block);
  }
  return Iteration;
}

bool IterationVerifier::runOnMachineFunction(MachineFunction &MF) {
  Places Known;
  // Loops may begin with the same block; the inner one ends first.
  SmallPtrSet<const MachineBasicBlock *, 8> Ends;
  for (const BasicBlock &Block : MF.getFunction()) {
    Known.insert({&Block, Known.size()});
    if (!Block.getTerminator()->hasMetadata(KGPU::Mark::EndsIteration))
      continue;
    for (const BasicBlock *Start : successors(&Block)) {
      const auto Found = Known.find(Start);
      if (Found == Known.end())
        continue;
      const auto Iteration = findIteration(MF, Known, Found->second);
      if (Iteration.empty())
        continue;
      Ends.insert(Iteration.back());
      if (any_of(Iteration, [&](const MachineBasicBlock *Part) {
            return Part->isSuccessor(Iteration.front()) && !Ends.count(Part);
          }))
        KCLC_UNREACHABLE("a lane that begins its next iteration too early");
    }
  }
  return false;
}
