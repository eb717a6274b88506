//===- RotateSourceLoops.h - Tests at the end of loops ----------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_ROTATESOURCELOOPS_H
#define KCLC_IR_REWRITE_ROTATESOURCELOOPS_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class BasicBlock;
class Function;

namespace KGPU {

/// Lets loops that have a block that \p MeetsLanes end an iteration with the
/// test for the next one:
///
///   for (i = 0; i < n; ++i)     i = 0;
///     f(i);                     if (i < n)
///                                 do f(i); while (++i < n);
///
/// Stock passes do the same, which saves a jump and lets the test run beside
/// the rest, but not where something else ends the iteration. Needs blocks in
/// the order of the source, and no values that one takes from another.
void rotateLoops(Function &F,
                 function_ref<bool(const BasicBlock &)> MeetsLanes);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_ROTATESOURCELOOPS_H
