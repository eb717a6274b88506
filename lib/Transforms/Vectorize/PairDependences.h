//===- PairDependences.h - What must stay in front of what ------*- C++ -*-===//
//
// Part of a block as a graph: an instruction needs those whose results it
// reads, and those in front of it that touch the same memory. Two instructions
// that don't need each other may become one, which then needs what both did.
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
  /// \p Range are neighbours, none of them a PHI node or a terminator.
  PairDependences(ArrayRef<Instruction *> Range, AAResults &AA);

  bool contains(const Instruction &I) const { return Numbers.count(&I); }
  bool isJoined(const Instruction &I) const {
    const unsigned N = Numbers.lookup(&I);
    return Partners[N] != N;
  }
  /// Instructions between both in the program.
  unsigned getDistance(const Instruction &A, const Instruction &B) const;

  bool needs(const Instruction &User, const Instruction &Other) const {
    return needs(Numbers.lookup(&User), Numbers.lookup(&Other));
  }

  /// Does nothing and returns false where one needs the other.
  bool join(const Instruction &A, const Instruction &B);
  /// Undoes a join.
  void part(const Instruction &A, const Instruction &B);

  /// Moves the instructions of each pair next to each other.
  void reorder();

private:
  bool needs(unsigned User, unsigned Other) const;
  void place(unsigned N, Instruction &Behind, std::vector<bool> &IsPlaced);

  SmallVector<Instruction *, 0> All;
  DenseMap<const Instruction *, unsigned> Numbers;
  std::vector<SmallVector<unsigned, 4>> Needed;
  std::vector<unsigned> Partners; ///< Its own number for one without.
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_VECTORIZE_PAIRDEPENDENCES_H
