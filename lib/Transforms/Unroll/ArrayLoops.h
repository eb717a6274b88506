//===- ArrayLoops.h - Unroll loops that index private arrays ----*- C++ -*-===//
//
// Finds loops whose full unrolling makes all indexes of a private array
// constant, so that the array can be promoted to registers. UnrollPlan.cpp and
// UnrollNests.cpp also unroll such a loop if it becomes longer than others
// may, since the accesses to the array disappear.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_ARRAYLOOPS_H
#define KCLC_TRANSFORMS_UNROLL_ARRAYLOOPS_H

#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class Function;
class Loop;
class LoopInfo;
class ScalarEvolution;

namespace KGPU {
/// How many times as long as other unrolled loops these loops may become.
constexpr unsigned ArrayLoopFactor = 6;

/// Returns the loops whose full unrolling makes all indexes of small private
/// arrays of \p F constant. Ignores arrays with a loop that \p CanUnroll
/// rejects.
SmallPtrSet<const Loop *, 4>
findArrayLoops(Function &F, const LoopInfo &Loops, ScalarEvolution &SE,
               function_ref<bool(const Loop &)> CanUnroll);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_ARRAYLOOPS_H
