//===- PairDependences.h - Dependence graph for merging pairs ---*- C++ -*-===//
//
// A dependence graph of the instructions in a block, for the vectoriser that
// merges pairs of instructions (PairVectorizer.cpp). An instruction depends on
// the definitions of its operands, and on earlier accesses to memory that may
// be the same, unless both only read.
//
// Two instructions can only be merged into one if neither depends on the other.
// The merged instruction has the dependences of both, which may rule out other
// pairs.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_VECTORIZE_PAIRDEPENDENCES_H
#define KCLC_TRANSFORMS_VECTORIZE_PAIRDEPENDENCES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include <vector>

namespace llvm {
class AAResults;
class Instruction;

namespace KGPU {

class PairDependences {
public:
  /// \p Range contains consecutive instructions, without PHIs and terminators.
  PairDependences(ArrayRef<Instruction *> Range, AAResults &AA);

  bool contains(const Instruction &I) const { return Indexes.count(&I); }
  bool isPaired(const Instruction &I) const {
    const unsigned N = Indexes.lookup(&I);
    return Partners[N] != N;
  }
  /// Returns the number of instructions from \p A to \p B, in either direction.
  unsigned getDistance(const Instruction &A, const Instruction &B) const;

  bool dependsOn(const Instruction &User, const Instruction &Other) const {
    return dependsOn(Indexes.lookup(&User), Indexes.lookup(&Other));
  }

  /// Marks \p A and \p B as a pair. Does nothing and returns false if one
  /// depends on the other.
  bool pair(const Instruction &A, const Instruction &B);
  /// Undoes pair().
  void unpair(const Instruction &A, const Instruction &B);

  /// Makes the instructions of each pair adjacent.
  void reorder();

private:
  bool dependsOn(unsigned User, unsigned Other) const;
  void schedule(unsigned N, Instruction &End, std::vector<bool> &IsScheduled);

  SmallVector<Instruction *, 0> All;
  DenseMap<const Instruction *, unsigned> Indexes;
  std::vector<SmallVector<unsigned, 4>> Dependences;
  std::vector<unsigned> Partners; ///< Equal to the index if unpaired.
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_PAIRDEPENDENCES_H
