//===- FloatTrees.h - Reassociation: sums and products of floats ----------===//
//
// Where a program allows another order, a tree of additions or multiplications
// is a list of operands. It is rebuilt with those first that others combine,
// too.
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

/// An operand of a whole tree.
struct ValueEntry {
  unsigned Rank = 0;
  WeakTrackingVH Op;
  /// The product in the call of a multiply-add, not its result.
  bool IsMadProduct = false;

  bool isUniform() const { return Rank >> 31; }
  bool operator==(const ValueEntry &Other) const {
    return Op == Other.Op && IsMadProduct == Other.IsMadProduct;
  }
};
using ValueList = SmallVector<ValueEntry, 8>;

/// Constants have rank 0. Operands that are computed later, or need more steps,
/// have higher ones, and what a wave has in common ranks above all others.
class FloatRanks {
public:
  FloatRanks(const Function &F, const Uniformity &Values);
  unsigned get(const Value *V, unsigned Depth = 0);

private:
  DenseMap<const Value *, unsigned> Ranks;
};

/// Whether \p I is an addition, a multiplication or a multiply-add of scalars
/// whose order the program leaves open.
bool isFloatTree(const Instruction &I);

/// \p V if it belongs to the tree of its user \p I; null if it is an operand.
/// A node of another block may stand in front of a loop for good reason.
Instruction *getInnerNode(const Instruction &I, Value *V);

/// The operands below \p Root without ranks, and what all its nodes allow.
FastMathFlags collectOperands(Instruction &Root, ValueList &Operands);

/// Puts the sum (or product) of \p Operands in the place of \p Root, the first
/// two innermost, then adds \p Later. Returns the new nodes, the root first.
SmallVector<Instruction *, 8> rebuild(Instruction &Root, FastMathFlags Flags,
                                      ValueList &Operands,
                                      ArrayRef<ValueEntry> Later = None);

/// Lets equal neighbours in \p Operands share their sums, in front of \p Root.
void pairEqualOperands(Instruction &Root, FastMathFlags Flags,
                       ValueList &Operands);

/// Takes the uses of a rebuilt tree away, and adds its nodes to \p Dead. They
/// are erased in the end: ranks belong to addresses.
void retire(Instruction &Root, SmallVectorImpl<Instruction *> &Dead);

/// Operands that stand together at the beginning of trees.
class OperandPairs {
public:
  /// Keeps the first two of \p Operands in mind.
  void insert(const ValueList &Operands);
  /// Whether \p Operands hold a known pair, which moves to the front.
  bool match(ValueList &Operands) const;
  void clear() { Partners.clear(); }

private:
  DenseMap<const Value *, SmallSetVector<const Value *, 2>> Partners;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_FLOATTREES_H
