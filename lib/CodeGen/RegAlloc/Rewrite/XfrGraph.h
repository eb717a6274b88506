//===- XfrGraph.h - Order parallel copies -----------------------*- C++ -*-===//
//
// A parallel copy reads all its sources before it writes. If its copies execute
// one after the other, each has to wait until no other copy needs the old value
// of its destination. A cycle of copies needs a temporary register, or an
// instruction that swaps two registers:
//
//   (r0.x, r0.y) = (r0.y, r0.x)     =>     tmp = r0.y
//                                          r0.y = r0.x
//                                          r0.x = tmp
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_REGALLOC_REWRITE_XFRGRAPH_H
#define KCLC_CODEGEN_REGALLOC_REWRITE_XFRGRAPH_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/MC/MCRegister.h"

namespace llvm {
namespace KGPU {

class XfrGraph {
public:
  struct Step {
    MCRegister Src, Dst;
    bool IsSwap; ///< Whether both registers are read and written.
  };

  /// Adds a copy of \p Src to \p Dst. Each register can be the destination of
  /// only one copy.
  void addEdge(MCRegister Src, MCRegister Dst);

  /// Returns all copies in their order, and empties the graph. Cycles use
  /// \p Temporary, which has to have the width of the registers; if it is 0,
  /// they use swaps.
  SmallVector<Step, 8> generateMOVSeq(MCRegister Temporary);

private:
  void convertXfrEdgesToMOVs(SmallVectorImpl<Step> &Sequence);
  void convertXfrEdgeToSwap(SmallVectorImpl<Step> &Sequence);

  struct Edge {
    MCRegister Src, Dst;
  };
  SmallVector<Edge, 8> Edges;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_REWRITE_XFRGRAPH_H
