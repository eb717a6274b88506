//===- PairTrees.h - Which instructions become one (SLP vectorisation) ----===//
//
// Two loads of neighbours can be one, and so can what is done with both and the
// stores of that. Whole trees pay: in between nothing has to be put together or
// taken apart.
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
  Instruction *High = nullptr; ///< Its elements come behind those of the other.
};

/// Null where no vector has so many elements.
FixedVectorType *getPairType(Type *Low, Type *High);
/// What an instruction computes, or a store writes.
Type *getPairedType(const Instruction &I);

class PairTrees {
public:
  /// \p Costs is null where whole chains are wanted whatever they cost.
  PairTrees(ArrayRef<Instruction *> Range, AAResults &AA, ScalarEvolution &SE,
            const TargetTransformInfo *Costs)
      : Range(Range), Order(Range, AA), SE(SE), Costs(Costs) {}

  /// The instructions of each pair stand next to each other afterwards.
  SmallVector<InstructionPair, 8> choose();

private:
  using Tree = SmallVector<InstructionPair, 8>;

  bool isFree(const Instruction &I) const {
    return Order.contains(I) && !Order.isJoined(I);
  }
  Optional<InstructionPair> pairAccesses(Instruction &A, Instruction &B) const;
  bool canPair(Instruction &A, Instruction &B) const;
  bool add(Tree &T, InstructionPair Pair);
  void addUsers(Tree &T, InstructionPair Pair);
  void addStoredValues(Tree &T, InstructionPair Stores);
  void consider(InstructionPair Root);

  int getSaving(const InstructionPair &Pair) const;
  int getInputCost(const Tree &T, const InstructionPair &Pair) const;
  int getOutputCost(const Tree &T, const InstructionPair &Pair) const;
  int getGain(const Tree &T) const;

  ArrayRef<Instruction *> Range;
  PairDependences Order;
  ScalarEvolution &SE;
  const TargetTransformInfo *Costs;
  Tree Chosen;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_PAIRTREES_H
