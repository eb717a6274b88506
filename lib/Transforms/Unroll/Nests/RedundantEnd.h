//===- RedundantEnd.h - Sorts that end when nothing changes -----*- C++ -*-===//
//
// Many sorts end as soon as one round has exchanged nothing:
//
//   for (i = 0, changed = true; i < 8 && changed; i++) {
//     changed = false;
//     for (j = 0; j < 8 - i; j++)
//       if (a[j] > a[j + 1]) { exchange(a[j], a[j + 1]); changed = true; }
//   }
//
// All later rounds make some of the same comparisons with the same elements, so
// that they wouldn't change anything either. Unrolled, the remaining exchanges
// take less time than the branches. If the loop has no other end, it needs as
// many rounds as a round has exchanges.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_NESTS_REDUNDANTEND_H
#define KCLC_TRANSFORMS_UNROLL_NESTS_REDUNDANTEND_H

namespace llvm {
class Instruction;
class Loop;
class ScalarEvolution;

namespace KGPU {
/// The comparison by which a loop ends when nothing has changed.
struct RedundantEnd {
  const Instruction *Comparison = nullptr; ///< Null if there is none.
  bool IfChanged = false; ///< Its result if something has changed.
  /// The number of iterations that are enough if the loop has no other end;
  /// otherwise 0.
  unsigned Rounds = 0;
};

/// Finds such a comparison if the results of \p L don't depend on the number of
/// iterations.
RedundantEnd findRedundantEnd(const Loop &L, ScalarEvolution &SE);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_NESTS_REDUNDANTEND_H
