//===- RotateSourceLoops.cpp - Rotate loops in source order ---------------===//

#include "IR/Rewrite/RotateSourceLoops.h"
#include "IR/Rewrite/SourceLoops.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;
using namespace llvm::KGPU;

/// Returns the number of blocks at the start of \p L that only decide whether
/// to leave the loop or continue with the block after them. Returns 0 if the
/// loop can't be rotated.
static size_t
countHeaderBlocks(const SourceLoops &Source, const SourceLoop &L,
                  function_ref<bool(const BasicBlock &)> Communicates) {
  constexpr unsigned MaxCopied = 40;
  unsigned Size = 0;
  bool Leaves = false;
  size_t Furthest = L.First;
  for (size_t Index = L.First; Index < L.Last; ++Index) {
    const BasicBlock &Block = *Source.Blocks[Index];
    Size += Block.size();
    if (Source.Innermost[Index] != &L || Size > MaxCopied ||
        Communicates(Block) ||
        (Index != L.First && any_of(predecessors(&Block), [&](auto *From) {
           return Source.Indexes.lookup(From) >= Index;
         })))
      return 0;
    for (const BasicBlock *Next : successors(&Block)) {
      const size_t To = Source.Indexes.lookup(Next);
      if (!L.contains(To))
        Leaves = true;
      else if (To <= Index)
        return 0;
      else
        Furthest = std::max(Furthest, To);
    }
    // Two loops can't have the same header.
    if (Leaves && Furthest == Index + 1)
      return Source.Innermost[Furthest] == &L ? Furthest - L.First : 0;
  }
  return 0;
}

/// Rotates \p L: redirects its back edges to a copy of its first \p Count
/// blocks after it.
static void rotateLoop(SourceLoops &Source, SourceLoop &L, size_t Count) {
  BasicBlock *Start = Source.Blocks[L.First];
  SmallVector<Instruction *, 4> Ends;
  for (BasicBlock *Block : predecessors(Start))
    if (L.contains(Source.Indexes.lookup(Block)))
      Ends.push_back(Block->getTerminator());
  ValueToValueMapTy Map;
  SmallVector<BasicBlock *, 4> Copies;
  BasicBlock *Last = Source.Blocks[L.Last];
  for (BasicBlock *Block : makeArrayRef(Source.Blocks).slice(L.First, Count)) {
    BasicBlock *Copy = CloneBasicBlock(Block, Map, "", Start->getParent());
    Copy->moveAfter(Copies.empty() ? Last : Copies.back());
    Map[Block] = Copy;
    Copies.push_back(Copy);
    Source.Indexes[Copy] = L.Last;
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
  // Loops that end at the same block contain the copies, too.
  Source.Blocks[L.Last] = Copies.back();
}

void KGPU::rotateLoops(Function &F,
                       function_ref<bool(const BasicBlock &)> Communicates) {
  SourceLoops Source(F, Communicates);
  for (const auto &L : reverse(Source.Loops))
    if (L->Communicates)
      if (const size_t Count = countHeaderBlocks(Source, *L, Communicates))
        rotateLoop(Source, *L, Count);
}
