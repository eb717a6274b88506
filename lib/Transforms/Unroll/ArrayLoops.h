//===- ArrayLoops.h - Loops that keep arrays in memory (full unrolling) ---===//
//
// A private array can only live in registers if each of its elements has a
// known place. Where only the counters of some loops stand against that, their
// copies may be longer than those of others: the accesses go with the loops.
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
/// How many times longer than others such loops may become.
constexpr unsigned ForArrays = 6;

/// The loops whose counters stand in the indexes of arrays in \p F that have no
/// other variable indexes. Takes arrays only if all their loops \p CanGo.
SmallPtrSet<const Loop *, 4>
findArrayLoops(Function &F, const LoopInfo &Loops, ScalarEvolution &SE,
               function_ref<bool(const Loop &)> CanGo);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_ARRAYLOOPS_H
