//===- XfrGraph.cpp - Order parallel copies -------------------------------===//

#include "CodeGen/RegAlloc/Rewrite/XfrGraph.h"
#include "Support/Recovery.h"

using namespace llvm;
using namespace llvm::KGPU;

void XfrGraph::addEdge(MCRegister Src, MCRegister Dst) {
  if (Src == Dst)
    return;
  for (const Edge &E : Edges)
    if (E.Dst == Dst) {
      KCLC_ASSERT(E.Src == Src);
      return;
    }
  Edges.push_back({Src, Dst});
}

/// Emits copies whose destination is no other copy's source, until only cycles
/// remain.
void XfrGraph::convertXfrEdgesToMOVs(SmallVectorImpl<Step> &Sequence) {
  for (bool Found = true; Found;) {
    Found = false;
    for (unsigned I = 0; I < Edges.size();) {
      const Edge E = Edges[I];
      if (any_of(Edges,
                 [&](const Edge &Other) { return Other.Src == E.Dst; })) {
        ++I;
        continue;
      }
      Edges.erase(Edges.begin() + I);
      Sequence.push_back({E.Src, E.Dst, false});
      Found = true;
    }
  }
}

/// Emits a swap for the first copy, and exchanges the sources of the other
/// copies accordingly.
void XfrGraph::convertXfrEdgeToSwap(SmallVectorImpl<Step> &Sequence) {
  const Edge Swapped = Edges.front();
  Edges.erase(Edges.begin());
  Sequence.push_back({Swapped.Src, Swapped.Dst, true});
  for (Edge &E : Edges) {
    if (E.Src == Swapped.Dst)
      E.Src = Swapped.Src;
    else if (E.Src == Swapped.Src)
      E.Src = Swapped.Dst;
  }
  erase_if(Edges, [](const Edge &E) { return E.Src == E.Dst; });
}

SmallVector<XfrGraph::Step, 8> XfrGraph::generateMOVSeq(MCRegister Temporary) {
  SmallVector<Step, 8> Sequence;
  convertXfrEdgesToMOVs(Sequence);
  while (!Edges.empty()) {
    if (!Temporary) {
      convertXfrEdgeToSwap(Sequence);
      continue;
    }
    const MCRegister Dst = Edges.front().Dst;
    Edges.front().Dst = Temporary;
    convertXfrEdgesToMOVs(Sequence);
    Sequence.push_back({Temporary, Dst, false});
  }
  return Sequence;
}
