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
// take less time than the branches.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_REDUNDANTEND_H
#define KCLC_TRANSFORMS_UNROLL_REDUNDANTEND_H

namespace llvm {
class Instruction;
class Loop;
class ScalarEvolution;

namespace KGPU {
/// Returns the comparison by which \p L ends when nothing has changed, if it
/// has other exits, and if its results don't depend on the number of
/// iterations. Otherwise returns null.
Instruction *findRedundantEnd(const Loop &L, ScalarEvolution &SE);

/// Makes the loop ignore that comparison.
void dropRedundantEnd(Instruction &End);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_REDUNDANTEND_H
