//===- LoopExitSplitting.cpp - What lanes do together behind a loop -------===//

#include "Transforms/Shaders/LoopExitSplitting.h"
#include "IR/Intrinsics/KGPUIntrinsics.h"
#include "IR/Rewrite/SourceLoops.h"
#include "Transforms/Shaders/LastIterationBlocks.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

/// The last block of the outermost loop that \p Block stands in, but is no part
/// of by its paths; null if there is none.
static BasicBlock *getEndOfLoopAround(const BasicBlock &Block,
                                      const SourceLoops &Source,
                                      const LoopInfo &Loops) {
  BasicBlock *End = nullptr;
  for (const SourceLoop *L = Source.Innermost[Source.Places.lookup(&Block)]; L;
       L = L->Parent) {
    const BasicBlock *Start = Source.Blocks[L->First];
    const Loop *Known = Loops.getLoopFor(Start);
    if (Known && Known->getHeader() == Start && !Known->contains(&Block))
      End = Source.Blocks[L->Last];
  }
  return End;
}

static bool isBarrier(const Instruction &I) {
  const unsigned Id = getIntrinsicID(I);
  return Id == Intrinsic::kstr_barrier ||
         Id == Intrinsic::kgpu_work_group_barrier;
}

static bool moveNext(Function &F,
                     function_ref<bool(const Instruction &)> NeedsAll) {
  DominatorTree Dominators(F);
  const LoopInfo Loops(Dominators);
  const SourceLoops Source(F, [](const BasicBlock &) { return false; });
  const LastIterationBlocks Leaving(F);
  for (BasicBlock &Block : F) {
    // Lanes may ask each other before they leave, but all come to a barrier.
    auto First = find_if(Block, isBarrier);
    if (First == Block.end() && !Leaving.contains(Block))
      First = find_if(Block, NeedsAll);
    BasicBlock *End = First != Block.end() && Dominators.getNode(&Block)
                          ? getEndOfLoopAround(Block, Source, Loops)
                          : nullptr;
    if (!End)
      continue;
    // No path leads back from what comes only behind it, either.
    SmallVector<BasicBlock *, 8> Following;
    for (BasicBlock &Other : F)
      if (&Other != &Block && Dominators.dominates(&Block, &Other))
        Following.push_back(&Other);
    Following.insert(Following.begin(), Block.splitBasicBlock(First));
    for (BasicBlock *Moved : Following) {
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
  while (moveNext(F, NeedsAll))
    Changed = true;
  return Changed;
}
