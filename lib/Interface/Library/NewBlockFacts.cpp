//===- NewBlockFacts.cpp - No conditions for blocks without a tree node ---===//
//
// JumpThreading updates the dominator tree late, and a block that isn't in the
// tree counts as dominated by all others. For an index in such a block, BasicAA
// assumed every condition of the function:
//
//   if (i > 0)
//     out[1] = i;
//   ...
//   w[i] = v > 0 ? 0 : v;   // in a new block once the select is a branch
//   if (w[0] < 1)           // didn't load again after this store
//
//===----------------------------------------------------------------------===//

#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instruction.h"

using namespace llvm;

#define NON_ZERO                                                               \
  "_ZN4llvm14isKnownNonZeroEPKNS_5ValueERKNS_10DataLayoutEj"                   \
  "PNS_15AssumptionCacheEPKNS_11InstructionEPKNS_13DominatorTreeEb"

bool isNonZero(const Value *V, const DataLayout &DL, unsigned Depth,
               AssumptionCache *Assumptions, const Instruction *Context,
               const DominatorTree *Tree,
               bool UseFlags) __asm__("__real_" NON_ZERO);
bool isNonZeroInBlock(const Value *V, const DataLayout &DL, unsigned Depth,
                      AssumptionCache *Assumptions, const Instruction *Context,
                      const DominatorTree *Tree,
                      bool UseFlags) __asm__("__wrap_" NON_ZERO);

bool isNonZeroInBlock(const Value *V, const DataLayout &DL, unsigned Depth,
                      AssumptionCache *Assumptions, const Instruction *Context,
                      const DominatorTree *Tree, bool UseFlags) {
  if (Tree && Context && !Tree->getNode(Context->getParent()))
    Tree = nullptr;
  return isNonZero(V, DL, Depth, Assumptions, Context, Tree, UseFlags);
}
