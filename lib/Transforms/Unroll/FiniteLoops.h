//===- FiniteLoops.h - Counters that get to an end (trip counts) ----------===//

#ifndef KCLC_TRANSFORMS_UNROLL_FINITELOOPS_H
#define KCLC_TRANSFORMS_UNROLL_FINITELOOPS_H

namespace llvm {
class Loop;
class ScalarEvolution;

namespace KGPU {
/// Shows others that the counter that ends \p L doesn't overflow, where the
/// loop would have no end otherwise. Counters of 8 and 16 bits become words.
bool makeTripCountComputable(Loop &L, ScalarEvolution &SE);

/// Shows others where for (uint i = n - 1; i < n; i--) ends, if \p L is one of
/// those: one step behind 0, which leads to the largest number.
bool makeWrappingExitComputable(Loop &L, ScalarEvolution &SE);

/// Lets \p L go on until its counter is the limit, if it did so as long as that
/// is less. The strength reduction of loops compares the next number, and would
/// take back a step in each iteration to see if the last one was less.
bool countToLimit(Loop &L, ScalarEvolution &SE);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_FINITELOOPS_H
