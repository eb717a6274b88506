//===- XfrGraph.h - Parallel copies in an order that works ----------------===//
//
// A parallel copy reads all its sources before it writes. Done one by one, a
// copy has to wait until nobody needs the old value of its destination any
// more; copies that wait for each other in a circle need a temporary register,
// or an instruction that exchanges two registers.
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
    bool IsSwap; ///< Both registers are read and written.
  };

  /// \p Dst is to receive what \p Src holds before any copy of the graph. No
  /// register is the destination of two copies.
  void addEdge(MCRegister Src, MCRegister Dst);

  /// Empties the graph. Circles go through \p Temporary, which is as wide as
  /// the registers; when it is 0, they are swapped.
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
