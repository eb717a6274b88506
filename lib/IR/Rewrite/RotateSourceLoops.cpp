//===- RotateSourceLoops.cpp - Tests at the end of loops ------------------===//

#include "IR/Rewrite/RotateSourceLoops.h"
#include "IR/Rewrite/SourceLoops.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Counts the blocks at the start of \p L that only decide whether to go on
/// with the block behind them, or to leave the loop.
static size_t
countTestBlocks(const SourceLoops &Source, const SourceLoop &L,
                function_ref<bool(const BasicBlock &)> MeetsLanes) {
  constexpr unsigned MostCopied = 40;
  unsigned Size = 0;
  bool Leaves = false;
  size_t Furthest = L.First;
  for (size_t Place = L.First; Place < L.Last; ++Place) {
    const BasicBlock &Block = *Source.Blocks[Place];
    Size += Block.size();
    if (Source.Innermost[Place] != &L || Size > MostCopied ||
        MeetsLanes(Block) ||
        (Place != L.First && any_of(predecessors(&Block), [&](auto *From) {
           return Source.Places.lookup(From) >= Place;
         })))
      return 0;
    for (const BasicBlock *Next : successors(&Block)) {
      const size_t To = Source.Places.lookup(Next);
      if (!L.contains(To))
        Leaves = true;
      else if (To <= Place)
        return 0;
      else
        Furthest = std::max(Furthest, To);
    }
    // Two loops can't begin with one block.
    if (Leaves && Furthest == Place + 1)
      return Source.Innermost[Furthest] == &L ? Furthest - L.First : 0;
  }
  return 0;
}

/// Lets the branches back in \p L lead to a copy of its first \p Count blocks
/// behind it.
static void moveTest(SourceLoops &Source, SourceLoop &L, size_t Count) {
  BasicBlock *Start = Source.Blocks[L.First];
  SmallVector<Instruction *, 4> Ends;
  for (BasicBlock *Block : predecessors(Start))
    if (L.contains(Source.Places.lookup(Block)))
      Ends.push_back(Block->getTerminator());
  ValueToValueMapTy Map;
  SmallVector<BasicBlock *, 4> Copies;
  BasicBlock *Last = Source.Blocks[L.Last];
  for (BasicBlock *Block : makeArrayRef(Source.Blocks).slice(L.First, Count)) {
    BasicBlock *Copy = CloneBasicBlock(Block, Map, "", Start->getParent());
    Copy->moveAfter(Copies.empty() ? Last : Copies.back());
    Map[Block] = Copy;
    Copies.push_back(Copy);
    Source.Places[Copy] = L.Last;
  }
  remapInstructionsInBlocks(Copies, Map);
  MDNode *LoopID = nullptr;
  for (Instruction *End : Ends) {
    if (!LoopID)
      LoopID = End->getMetadata(LLVMContext::MD_loop);
    End->setMetadata(LLVMContext::MD_loop, nullptr);
    End->replaceSuccessorWith(Start, Copies.front());
  }
  Copies.back()->getTerminator()->setMetadata(LLVMContext::MD_loop, LoopID);
  std::fill_n(&Source.Innermost[L.First], Count, L.Parent);
  L.First += Count;
  // What ends with this loop has the copies, too.
  Source.Blocks[L.Last] = Copies.back();
}

void KGPU::rotateLoops(Function &F,
                       function_ref<bool(const BasicBlock &)> MeetsLanes) {
  SourceLoops Source(F, MeetsLanes);
  for (const auto &L : reverse(Source.Loops))
    if (L->MeetsLanes)
      if (const size_t Count = countTestBlocks(Source, *L, MeetsLanes))
        moveTest(Source, *L, Count);
}
