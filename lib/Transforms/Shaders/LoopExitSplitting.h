//===- LoopExitSplitting.h - Separate exit blocks from loops ----*- C++ -*-===//
//
// Optimisers that a shader has passed through may merge the only exit block of
// a loop with the code after the loop, and keep the merged block between the
// blocks of the loop:
//
//   for (;;)                            for (;;)
//     if (exchange(lock, 1) == 0) {       if (exchange(lock, 1) == 0)
//       ...                                 goto exit;
//       exchange(lock, 0);         ->   exit:
//       break;                            ...
//     }                                   exchange(lock, 0);
//   barrier();                            barrier();
//
// Lanes have to leave the loop one after the other, but reach the barrier
// together. This pass splits the block before the barrier, and moves the second
// half after the loop.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_LOOPEXITSPLITTING_H
#define KCLC_TRANSFORMS_SHADERS_LOOPEXITSPLITTING_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// Splits blocks that are between the blocks of a loop of \p F but have no path
/// to its header, before the first instruction that \p NeedsAll lanes. Moves
/// the second half after the loop, with the blocks that it dominates. Returns
/// whether there was any.
bool splitLoopExits(Function &F,
                    function_ref<bool(const Instruction &)> NeedsAll);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_LOOPEXITSPLITTING_H
