//===- VectorTrees.h - Reassociation of vector components -------*- C++ -*-===//
//
// Reassociates the trees of scalars that are the components of a vector
// (VectorComponent.h). All get the same order, so that each step can still be
// one vector instruction: first the operands that all components share, which
// CSE then merges, and then the operands that differ:
//
//   %x = fadd (fadd %a, %u), %v          %x = fadd (fadd %u, %v), %a
//   %y = fadd (fadd %b, %u), %v     =>   %y = fadd (fadd %u, %v), %b
//
// If the trees of a vector have different shapes, each is reassociated like any
// other scalar.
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

  /// Reassociates the vector that \p Root is a component of, unless a call for
  /// another component has done so. Returns false if \p Root has to be treated
  /// as a scalar. \p Pairs are those of all sums or all products of the block,
  /// like \p Root. Adds the replaced nodes to \p Dead.
  bool visit(Instruction &Root, OperandPairs &Pairs,
             SmallVectorImpl<Instruction *> &Dead);

private:
  struct Component;
  bool reassociate(ArrayRef<Instruction *> Vector, OperandPairs &Pairs,
                   SmallVectorImpl<Instruction *> &Dead);
  void rebuildAll(MutableArrayRef<Component> Components, ValueList &Common,
                  FastMathFlags Flags, OperandPairs &Pairs);

  FloatRanks &Ranks;
  /// The vectors of the block that haven't been visited, as their components.
  SmallVector<SmallVector<Instruction *, 4>, 8> Unvisited;
  /// Components of vectors whose trees differ in shape.
  SmallPtrSet<const Instruction *, 8> Scalars;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_VECTORTREES_H
