//===- PairTrees.h - Select pairs to merge (SLP vectorisation) --*- C++ -*-===//
//
// Selects the pairs of instructions that PairVectorizer.cpp merges into vector
// instructions. Two adjacent loads can be merged, and so can identical
// operations on their results, and adjacent stores of these. This file selects
// entire trees of such pairs, so that few vectors have to be built or taken
// apart. Usually, it selects a tree only if that makes the code cheaper.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_VECTORIZE_PAIRTREES_H
#define KCLC_TRANSFORMS_VECTORIZE_PAIRTREES_H

#include "Transforms/Vectorize/PairDependences.h"

namespace llvm {
class FixedVectorType;
class ScalarEvolution;
class TargetTransformInfo;
class Type;

namespace KGPU {

struct InstructionPair {
  Instruction *Low = nullptr;
  Instruction *High = nullptr; ///< Its elements follow those of Low.
};

/// Returns the vector type for the elements of \p Low and \p High, or null if
/// there is none.
FixedVectorType *getPairType(Type *Low, Type *High);
/// The type of an instruction's result, or of the value that it stores.
Type *getPairedType(const Instruction &I);

class PairTrees {
public:
  /// If \p Costs is null, all trees of sufficient depth are selected.
  PairTrees(ArrayRef<Instruction *> Range, AAResults &AA, ScalarEvolution &SE,
            const TargetTransformInfo *Costs)
      : Range(Range), Order(Range, AA), SE(SE), Costs(Costs) {}

  /// Selects pairs, and makes the instructions of each pair adjacent.
  SmallVector<InstructionPair, 8> selectPairs();

private:
  using Tree = SmallVector<InstructionPair, 8>;

  bool isUnpaired(const Instruction &I) const {
    return Order.contains(I) && !Order.isPaired(I);
  }
  Optional<InstructionPair> pairAccesses(Instruction &A, Instruction &B) const;
  bool canPair(Instruction &A, Instruction &B) const;
  bool add(Tree &T, InstructionPair Pair);
  void addUsers(Tree &T, InstructionPair Pair);
  void addStoredValues(Tree &T, InstructionPair Stores);
  void addIfProfitable(InstructionPair Root);

  int getSaving(const InstructionPair &Pair) const;
  int getInputCost(const Tree &T, const InstructionPair &Pair) const;
  int getOutputCost(const Tree &T, const InstructionPair &Pair) const;
  int getGain(const Tree &T) const;

  ArrayRef<Instruction *> Range;
  PairDependences Order;
  ScalarEvolution &SE;
  const TargetTransformInfo *Costs;
  Tree Selected;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_PAIRTREES_H
