//===- VectorTrees.h - Sums that are components of a vector -----*- C++ -*-===//
//
// Marks (VectorPlace) say which scalars make up a vector. Their trees get a new
// order together or not at all, so that they still do the same step by step:
// first what all of them combine, then what each has for itself.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_VECTORTREES_H
#define KCLC_TRANSFORMS_SCALAR_VECTORTREES_H

#include "Transforms/Scalar/FloatTrees.h"

namespace llvm {
class BasicBlock;

namespace KGPU {

class VectorTrees {
public:
  VectorTrees(BasicBlock &Block, FloatRanks &Ranks);

  /// Whether \p Root is a component whose vector decides on its order. At the
  /// first one the vector does, with \p Pairs of the same kind of trees; \p
  /// Dead receives what it has replaced.
  bool handles(Instruction &Root, OperandPairs &Pairs,
               SmallVectorImpl<Instruction *> &Dead);

private:
  struct Lane;
  bool reassociate(ArrayRef<Instruction *> Vector, OperandPairs &Pairs,
                   SmallVectorImpl<Instruction *> &Dead);
  void rebuildLanes(MutableArrayRef<Lane> Lanes, ValueList &Common,
                    FastMathFlags Flags, OperandPairs &Pairs);

  FloatRanks &Ranks;
  /// The vectors of the block that nobody has looked at; of each, its roots.
  SmallVector<SmallVector<Instruction *, 4>, 8> Waiting;
  /// Components whose vectors have failed.
  SmallPtrSet<const Instruction *, 8> Single;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_VECTORTREES_H
