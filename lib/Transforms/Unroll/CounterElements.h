//===- CounterElements.h - Counters that are parts of vectors ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_UNROLL_COUNTERELEMENTS_H
#define KCLC_TRANSFORMS_UNROLL_COUNTERELEMENTS_H

namespace llvm {
class Loop;

namespace KGPU {
/// Gives the elements of the integer vectors that \p L and loops in it hand on
/// phis of their own, as in for (c.x = 0; c.x < 3; c.x++): ScalarEvolution
/// follows numbers only. False where there are none.
bool separateElements(const Loop &L);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_COUNTERELEMENTS_H
