//===- LastIterationBlocks.cpp - What lanes do last in a loop -------------===//

#include "Transforms/Shaders/LastIterationBlocks.h"
#include "IR/Intrinsics/InstructionQueries.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;
using namespace llvm::KGPU;

LastIterationBlocks::LastIterationBlocks(Function &F)
    : Dominators(F), PostDominators(F), Loops(Dominators),
      Source(F, [](const BasicBlock &) { return false; }) {}

/// Whether the only `break` of \p L, to which \p Block belongs, and what
/// follows the loop may have become one block. Else that stands directly behind
/// the loop, where the `break` leads to it, or nobody as all of them return.
bool LastIterationBlocks::isJoined(const BasicBlock &Block,
                                   const SourceLoop &L) const {
  if (!PostDominators.dominates(&Block, Source.Blocks[L.First]))
    return false;
  return L.Last + 1 == Source.Blocks.size() ||
         !all_of(predecessors(Source.Blocks[L.Last + 1]),
                 [&](const BasicBlock *From) {
                   return L.contains(Source.Places.lookup(From)) &&
                          From->getSingleSuccessor();
                 });
}

/// Whether \p I may do more than to compute from variables.
static bool hasEffect(const Instruction &I) {
  const Value *Address = getLoadStorePointerOperand(&I);
  return I.mayReadOrWriteMemory() &&
         !(Address && isa<AllocaInst>(getUnderlyingObject(Address)));
}

/// Whether \p Block begins with what depends on other lanes, and has nothing
/// that takes derivatives: those have no defined result where pixels take
/// turns.
static bool beginsWithLanes(const BasicBlock &Block) {
  const auto First = find_if(Block, hasEffect);
  return First != Block.end() &&
         isSubgroupInstructionThatDependsOnWhoAreActive(*First) &&
         none_of(Block, isImplicitGradientInstruction);
}

/// Whether \p Block, which has its place in \p L but no path back, belongs to
/// it. Of a joined block, only the beginning does for certain: there was
/// something in front of the `break`.
bool LastIterationBlocks::isBreak(const BasicBlock &Block,
                                  const SourceLoop &L) const {
  return Dominators.dominates(Source.Blocks[L.First], &Block) &&
         (!isJoined(Block, L) || beginsWithLanes(Block));
}

bool LastIterationBlocks::contains(const BasicBlock &Block) const {
  if (!Dominators.isReachableFromEntry(&Block))
    return false;
  for (const SourceLoop *L = Source.Innermost[Source.Places.lookup(&Block)]; L;
       L = L->Parent) {
    const BasicBlock &Start = *Source.Blocks[L->First];
    const Loop *Known = Loops.getLoopFor(&Start);
    if (!Known || Known->getHeader() != &Start)
      continue;
    if (!Known->contains(&Block) && isBreak(Block, *L))
      return true;
  }
  return false;
}
