//===- LastIterationBlocks.cpp - Blocks of a lane's last iteration --------===//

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

/// Whether \p Block may be the only `break` of \p L, merged with the code after
/// the loop. If it isn't merged, that code is the next block in source order,
/// and its only predecessors are the `break`s in the loop. It has no
/// predecessors if all exits return.
bool LastIterationBlocks::isMergedWithExit(const BasicBlock &Block,
                                           const SourceLoop &L) const {
  if (!PostDominators.dominates(&Block, Source.Blocks[L.First]))
    return false;
  return L.Last + 1 == Source.Blocks.size() ||
         !all_of(predecessors(Source.Blocks[L.Last + 1]),
                 [&](const BasicBlock *From) {
                   return L.contains(Source.Indexes.lookup(From)) &&
                          From->getSingleSuccessor();
                 });
}

/// Whether \p I may access memory other than local variables.
static bool accessesMemory(const Instruction &I) {
  const Value *Address = getLoadStorePointerOperand(&I);
  return I.mayReadOrWriteMemory() &&
         !(Address && isa<AllocaInst>(getUnderlyingObject(Address)));
}

/// Whether the first memory access or cross-lane operation of \p Block depends
/// on which lanes are active, and the block takes no derivatives. These are
/// undefined in an iteration that only some pixels of a quad execute.
static bool beginsWithCrossLaneOp(const BasicBlock &Block) {
  const auto First = find_if(Block, accessesMemory);
  return First != Block.end() &&
         isSubgroupInstructionThatDependsOnWhoAreActive(*First) &&
         none_of(Block, isImplicitGradientInstruction);
}

/// Whether \p Block, which is between the blocks of \p L but has no path to its
/// header, is part of the last iteration. If it is merged with the code after
/// the loop, only its first instructions are known to be from before the
/// `break`.
bool LastIterationBlocks::isBreak(const BasicBlock &Block,
                                  const SourceLoop &L) const {
  return Dominators.dominates(Source.Blocks[L.First], &Block) &&
         (!isMergedWithExit(Block, L) || beginsWithCrossLaneOp(Block));
}

bool LastIterationBlocks::contains(const BasicBlock &Block) const {
  if (!Dominators.isReachableFromEntry(&Block))
    return false;
  for (const SourceLoop *L = Source.Innermost[Source.Indexes.lookup(&Block)]; L;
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
