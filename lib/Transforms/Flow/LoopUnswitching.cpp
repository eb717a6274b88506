//===- LoopUnswitching.cpp - Copy loops for a condition -------------------===//

#include "Transforms/Flow/LoopUnswitching.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

// After unswitchLoop, \p Result is true for the loop passed to it and false for the returned copy.
// Uses outside \p L stay, such as the branch that chooses between the two loops.
void KGPU::replaceInLoop(Value &Condition, bool Result, const Loop &L) {
  Condition.replaceUsesWithIf(
      ConstantInt::getBool(Condition.getContext(), Result), [&](const Use &U) {
        const auto *User = dyn_cast<Instruction>(U.getUser());
        return User && L.contains(User);
      });
}

Loop &KGPU::unswitchLoop(Loop &L, Value &Condition, LoopInfo &Loops,
                         DominatorTree &Tree) {
  // The old preheader stays outside both loops to hold the branch between them. The new block
  // becomes the preheader of \p L and is cloned with it.
  BasicBlock *Before = L.getLoopPreheader(),
             *Preheader = SplitEdge(Before, L.getHeader(), &Tree, &Loops);
  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  // The loop no longer dominates the code after it.
  for (BasicBlock *Block : L.blocks())
    for (DomTreeNode *Node :
         SmallVector<DomTreeNode *, 4>(Tree.getNode(Block)->children()))
      if (!L.contains(Node->getBlock()))
        Tree.changeImmediateDominator(Node, Tree.getNode(Before));
  ValueToValueMapTy Copies;
  SmallVector<BasicBlock *, 8> Blocks;
  Loop &Copy = *cloneLoopWithPreheader(Preheader, Before, &L, Copies, "",
                                       &Loops, &Tree, Blocks);
  // Until this, the cloned instructions still use values and blocks of \p L.
  remapInstructionsInBlocks(Blocks, Copies);
  // In LCSSA form, code after the loop uses its values only through these PHIs, so no other uses
  // need the copy's values.
  for (BasicBlock *Exit : Exits)
    for (PHINode &Phi : Exit->phis())
      for (unsigned N = 0, End = Phi.getNumIncomingValues(); N != End; ++N) {
        // Constants and values from before the loop have no copy: both loops pass on the same
        // value.
        Value *Result = Phi.getIncomingValue(N),
              *Copied = Copies.lookup(Result);
        Phi.addIncoming(Copied ? Copied : Result,
                        cast<BasicBlock>(Copies[Phi.getIncomingBlock(N)]));
      }
  ReplaceInstWithInst(Before->getTerminator(),
                      BranchInst::Create(Preheader,
                                         cast<BasicBlock>(Copies[Preheader]),
                                         &Condition));
  // Both loops now branch to the same exit blocks, but simplified form needs exits whose
  // predecessors are all in one loop.
  formDedicatedExitBlocks(&L, &Tree, &Loops, nullptr, /*PreserveLCSSA=*/true);
  formDedicatedExitBlocks(&Copy, &Tree, &Loops, nullptr,
                          /*PreserveLCSSA=*/true);
  return Copy;
}
