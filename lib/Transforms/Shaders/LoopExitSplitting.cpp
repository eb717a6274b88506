//===- LoopExitSplitting.cpp - Separate exit blocks from loops ------------===//

#include "Transforms/Shaders/LoopExitSplitting.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Rewrite/SourceLoops.h"
#include "Transforms/Shaders/LastIterationBlocks.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The last block of the outermost loop that contains \p Block in source order,
/// but not in LoopInfo. Returns null if there is none.
static BasicBlock *getEndOfLoopAround(const BasicBlock &Block,
                                      const SourceLoops &Source,
                                      const LoopInfo &Loops) {
  BasicBlock *End = nullptr;
  for (const SourceLoop *L = Source.Innermost[Source.Indexes.lookup(&Block)]; L;
       L = L->Parent) {
    const BasicBlock *Start = Source.Blocks[L->First];
    const Loop *InfoLoop = Loops.getLoopFor(Start);
    if (InfoLoop && InfoLoop->getHeader() == Start &&
        !InfoLoop->contains(&Block))
      End = Source.Blocks[L->Last];
  }
  return End;
}

static bool isBarrier(const Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kstr_barrier ||
         Id == Intrinsic::kgpu_work_group_barrier;
}

static bool splitNext(Function &F,
                      function_ref<bool(const Instruction &)> NeedsAll) {
  DominatorTree Dominators(F);
  const LoopInfo Loops(Dominators);
  const SourceLoops Source(F, [](const BasicBlock &) { return false; });
  const LastIterationBlocks LastBlocks(F);
  for (BasicBlock &Block : F) {
    // Cross-lane operations before the exit may stay in the loop, but barriers
    // need all lanes.
    auto First = find_if(Block, isBarrier);
    if (First == Block.end() && !LastBlocks.contains(Block))
      First = find_if(Block, NeedsAll);
    BasicBlock *End = First != Block.end() && Dominators.getNode(&Block)
                          ? getEndOfLoopAround(Block, Source, Loops)
                          : nullptr;
    if (!End)
      continue;
    // The blocks that it dominates have no path to the header, either.
    SmallVector<BasicBlock *, 8> Exit;
    for (BasicBlock &Other : F)
      if (&Other != &Block && Dominators.dominates(&Block, &Other))
        Exit.push_back(&Other);
    Exit.insert(Exit.begin(), Block.splitBasicBlock(First));
    for (BasicBlock *Moved : Exit) {
      Moved->moveAfter(End);
      End = Moved;
    }
    return true;
  }
  return false;
}

bool KGPU::splitLoopExits(Function &F,
                          function_ref<bool(const Instruction &)> NeedsAll) {
  bool Changed = false;
  while (splitNext(F, NeedsAll))
    Changed = true;
  return Changed;
}
