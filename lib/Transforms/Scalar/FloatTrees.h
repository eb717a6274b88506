//===- FloatTrees.h - Reassociation of floating-point trees -----*- C++ -*-===//
//
// Flattens a tree of floating-point additions or multiplications to a list of
// operands, and builds a chain from the list once it has been sorted by rank
// (FloatRanks), the highest first. Here, %v ranks highest:
//
//   fadd (fadd %a, %u), %v   ->   {%v, %u, %a}   ->   fadd (fadd %v, %u), %a
//
// Other trees may then contain the same first operation, which CSE merges. If
// two trees share a pair of operands, it can precede operands of a higher rank.
// A multiply-add counts as the addition of a product. All nodes need the
// fast-math flag `reassoc`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_FLOATTREES_H
#define KCLC_TRANSFORMS_SCALAR_FLOATTREES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/ValueHandle.h"

namespace llvm {
namespace KGPU {
class Uniformity;

/// An operand of a tree.
struct ValueEntry {
  unsigned Rank = 0;
  WeakTrackingVH Op;
  /// Whether the operand is the product inside the multiply-add \c Op, not its
  /// result.
  bool IsMadProduct = false;

  bool isUniform() const { return Rank >> 31; }
  bool operator==(const ValueEntry &Other) const {
    return Op == Other.Op && IsMadProduct == Other.IsMadProduct;
  }
};
using ValueList = SmallVector<ValueEntry, 8>;

/// Orders operands. Constants have rank 0. The rank of other values usually
/// increases with their position in the function and with the operations since
/// the last load or call. Uniform loads rank highest, with arithmetic on only
/// them and constants.
class FloatRanks {
public:
  FloatRanks(const Function &F, const Uniformity &Values);
  unsigned get(const Value *V, unsigned Depth = 0);

private:
  DenseMap<const Value *, unsigned> Ranks;
};

/// Whether \p I is an addition, multiplication or multiply-add of scalars that
/// can be reassociated.
bool isFloatTree(const Instruction &I);

/// Returns \p V if it is a node in the same tree as its user \p I. Returns null
/// if it is an operand of the tree. Trees don't extend across blocks: a node of
/// another block may have been hoisted out of a loop.
Instruction *getInnerNode(const Instruction &I, Value *V);

/// Appends the operands of the tree with \p Root to \p Operands, mostly
/// outermost first, and without ranks. Returns the fast-math flags that all
/// nodes have.
FastMathFlags collectOperands(Instruction &Root, ValueList &Operands);

/// Replaces \p Root with the sum or product of \p Operands, beginning with the
/// first two, and then of \p Later. Without \p Later, also pairs equal
/// operands. Returns the nodes of the new chain, the root first.
SmallVector<Instruction *, 8> rebuild(Instruction &Root, FastMathFlags Flags,
                                      ValueList &Operands,
                                      ArrayRef<ValueEntry> Later = None);

/// Replaces pairs of four or more equal consecutive \p Operands with x + x (or
/// x * x), which is computed once, before \p Root.
void pairEqualOperands(Instruction &Root, FastMathFlags Flags,
                       ValueList &Operands);

/// Drops the operands of a tree that has been replaced, and adds its nodes to
/// \p Dead. They must not be erased before the last use of the ranks: a new
/// instruction at the same address would have the old one's rank.
void retire(Instruction &Root, SmallVectorImpl<Instruction *> &Dead);

/// Pairs of operands that trees combine first.
class OperandPairs {
public:
  /// Adds the first two of \p Operands.
  void insert(const ValueList &Operands);
  /// Whether \p Operands contain a known pair. If so, moves it to the front.
  bool match(ValueList &Operands) const;
  void clear() { Partners.clear(); }

private:
  DenseMap<const Value *, SmallSetVector<const Value *, 2>> Partners;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_FLOATTREES_H
