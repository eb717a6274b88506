//===- BlockSplitting.cpp - Split blocks of thousands of instructions -----===//
//
// Splits very long basic blocks, and merges the parts again after the passes in
// between. Some of these take quadratic time in the length of a block.
//
//===----------------------------------------------------------------------===//

#include "Passes.h"
#include "Transforms/Flow/FlowPasses.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

/// Metadata of the branches that splitting inserts.
static constexpr char PartEnd[] = "kgpu.part.end";

namespace {

class SplitLongBlocks : public FunctionPass {
public:
  static inline char ID = 0;
  SplitLongBlocks() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
};

class MergeSplitBlocks : public FunctionPass {
public:
  static inline char ID = 0;
  MergeSplitBlocks() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override;
};

} // namespace

INITIALIZE_PASS(SplitLongBlocks, "kgpu-split-long-blocks", "Split long blocks",
                false, false)

INITIALIZE_PASS(MergeSplitBlocks, "kgpu-merge-split-blocks",
                "Merge split blocks", false, false)

FunctionPass *llvm::createSplitLongBlocksPass() { return new SplitLongBlocks; }
FunctionPass *llvm::createMergeSplitBlocksPass() {
  return new MergeSplitBlocks;
}

/// The first instructions of all parts of \p Block but the first one, which has
/// to contain all allocas.
static SmallVector<Instruction *, 0> getPartStarts(BasicBlock &Block) {
  constexpr unsigned Length = 2000;
  SmallVector<Instruction *, 0> Starts;
  unsigned Count = 0;
  for (Instruction &I : Block) {
    if (isa<AllocaInst>(I)) {
      Starts.clear();
      Count = 0;
    } else if (++Count > Length && !isa<PHINode>(I)) {
      Starts.push_back(&I);
      Count = 0;
    }
  }
  return Starts;
}

bool SplitLongBlocks::runOnFunction(Function &F) {
  bool Changed = false;
  for (BasicBlock &Block : make_early_inc_range(F)) {
    const auto Starts = getPartStarts(Block);
    // From the end, so that each instruction moves only once.
    for (Instruction *Start : reverse(Starts)) {
      Block.splitBasicBlock(Start);
      Block.getTerminator()->setMetadata(PartEnd,
                                         MDNode::get(F.getContext(), None));
      Changed = true;
    }
  }
  return Changed;
}

bool MergeSplitBlocks::runOnFunction(Function &F) {
  SmallVector<BasicBlock *, 0> Parts;
  for (BasicBlock &Block : F)
    if (const Instruction *End = Block.getTerminator();
        End->hasMetadataOtherThanDebugLoc() && End->getMetadata(PartEnd))
      Parts.push_back(End->getSuccessor(0));
  // Merges each part into all before it, so that each instruction moves only
  // once.
  for (BasicBlock *Part : Parts)
    MergeBlockIntoPredecessor(Part);
  return !Parts.empty();
}
