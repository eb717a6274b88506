//===- VectorTrees.h - Reassociate all elements of a vector alike ---------===//
//
// Reassociates floating-point sums and products that compute the elements of a
// vector. After scalarisation, each element is a separate tree of operations
// (VectorComponent.h). All trees of a vector get the same shape, so that
// corresponding operations can still become one instruction for the entire
// vector.
//
// Operands that all elements share, at the same position, are combined first.
// The result is the same for all elements, so that CSE keeps only one of these
// operations:
//
//   %x = fadd (fadd %a, %u), %v          %x = fadd (fadd %v, %u), %a
//   %y = fadd (fadd %b, %u), %v     =>   %y = fadd (fadd %v, %u), %b
//
// Vectors for which that isn't profitable remain as they are. If the trees of a
// vector are small, or have different operations or numbers of operands, each
// is reassociated like any other scalar (ScalarVectorReassociate.cpp).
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

  /// Reassociates all elements of the vector that contains \p Root if that is
  /// profitable, unless a call for another element has done so. Returns false
  /// if \p Root has to be reassociated as a scalar. \p Pairs are the operands
  /// that other trees of the block combine first: trees of additions if \p Root
  /// is an addition, and else of multiplications. Adds the replaced operations
  /// to \p Dead.
  bool visit(Instruction &Root, OperandPairs &Pairs,
             SmallVectorImpl<Instruction *> &Dead);

private:
  struct Component;
  bool reassociate(ArrayRef<Instruction *> Vector, OperandPairs &Pairs,
                   SmallVectorImpl<Instruction *> &Dead);
  void rebuildAll(MutableArrayRef<Component> Components, ValueList &Common,
                  FastMathFlags Flags, OperandPairs &Pairs);

  FloatRanks &Ranks;
  /// The vectors of the block that haven't been visited, as lists of elements.
  SmallVector<SmallVector<Instruction *, 4>, 8> Unvisited;
  /// Elements of vectors that are reassociated as scalars.
  SmallPtrSet<const Instruction *, 8> Scalars;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_VECTORTREES_H
