//===- SourceLoops.cpp - Find loops by the order of blocks ----------------===//

#include "IR/Rewrite/SourceLoops.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Function.h"
#include <map>

using namespace llvm;
using namespace llvm::KGPU;

void SourceLoops::findLoops() {
  std::map<size_t, size_t> Ends;
  for (size_t Index = 0; Index != Blocks.size(); ++Index)
    for (const BasicBlock *Next : successors(Blocks[Index]))
      if (const size_t To = Indexes.lookup(Next); To <= Index)
        Ends[To] = Index;
  SourceLoop *Parent = nullptr;
  for (const auto &[First, Last] : Ends) {
    while (Parent && Parent->Last < First)
      Parent = Parent->Parent;
    // Loops built with `goto` may overlap: extends the outer one.
    for (SourceLoop *L = Parent; L && L->Last < Last; L = L->Parent)
      L->Last = Last;
    Loops.push_back(
        std::make_unique<SourceLoop>(SourceLoop{First, Last, Parent}));
    Parent = Loops.back().get();
  }
}

SourceLoops::SourceLoops(Function &F,
                         function_ref<bool(const BasicBlock &)> Communicates) {
  for (BasicBlock &Block : F) {
    Indexes[&Block] = Blocks.size();
    Blocks.push_back(&Block);
  }
  findLoops();
  Innermost.resize(Blocks.size());
  for (const auto &L : Loops)
    std::fill(&Innermost[L->First], &Innermost[L->Last] + 1, L.get());
  for (size_t Index = 0; Index != Blocks.size(); ++Index)
    if (SourceLoop *L = Innermost[Index]; L && !L->Communicates)
      L->Communicates = Communicates(*Blocks[Index]);
  for (const auto &L : reverse(Loops))
    if (L->Parent)
      L->Parent->Communicates |= L->Communicates;
}
