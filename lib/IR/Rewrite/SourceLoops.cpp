//===- SourceLoops.cpp - Loops by the order of the source -----------------===//

#include "IR/Rewrite/SourceLoops.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Function.h"
#include <map>

using namespace llvm;
using namespace llvm::KGPU;

void SourceLoops::findLoops() {
  std::map<size_t, size_t> Ends;
  for (size_t Place = 0; Place != Blocks.size(); ++Place)
    for (const BasicBlock *Next : successors(Blocks[Place]))
      if (const size_t To = Places.lookup(Next); To <= Place)
        Ends[To] = Place;
  SourceLoop *Parent = nullptr;
  for (const auto &[First, Last] : Ends) {
    while (Parent && Parent->Last < First)
      Parent = Parent->Parent;
    // Loops of `goto` may overlap: then the outer one has all of the inner.
    for (SourceLoop *L = Parent; L && L->Last < Last; L = L->Parent)
      L->Last = Last;
    Loops.push_back(
        std::make_unique<SourceLoop>(SourceLoop{First, Last, Parent}));
    Parent = Loops.back().get();
  }
}

SourceLoops::SourceLoops(Function &F,
                         function_ref<bool(const BasicBlock &)> MeetsLanes) {
  for (BasicBlock &Block : F) {
    Places[&Block] = Blocks.size();
    Blocks.push_back(&Block);
  }
  findLoops();
  Innermost.resize(Blocks.size());
  for (const auto &L : Loops)
    std::fill(&Innermost[L->First], &Innermost[L->Last] + 1, L.get());
  for (size_t Place = 0; Place != Blocks.size(); ++Place)
    if (SourceLoop *L = Innermost[Place]; L && !L->MeetsLanes)
      L->MeetsLanes = MeetsLanes(*Blocks[Place]);
  for (const auto &L : reverse(Loops))
    if (L->Parent)
      L->Parent->MeetsLanes |= L->MeetsLanes;
}
