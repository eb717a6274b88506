//===- LoopExitSplitting.h - What lanes do together behind a loop ---------===//
//
//   for (;;)                            for (;;)
//     if (exchange(lock, 1) == 0) {       if (exchange(lock, 1) == 0)
//       ...                                 goto inside;
//       exchange(lock, 0);              inside:
//       break;                            ...
//     }                                   exchange(lock, 0);
//   barrier();                            barrier();
//
// Optimisers that shaders went through before make one block of the only way
// out and what follows the loop, and leave it between the loop's blocks.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_LOOPEXITSPLITTING_H
#define KCLC_TRANSFORMS_SHADERS_LOOPEXITSPLITTING_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class Function;
class Instruction;

namespace KGPU {

/// Parts blocks that stand in a loop of \p F, but can't go back to its start,
/// in front of the first instruction that \p NeedsAll lanes, and moves what
/// follows behind the loop. Returns whether there was any.
bool splitLoopExits(Function &F,
                    function_ref<bool(const Instruction &)> NeedsAll);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_LOOPEXITSPLITTING_H
