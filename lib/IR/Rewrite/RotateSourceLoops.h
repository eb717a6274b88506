//===- RotateSourceLoops.h - Rotate loops in source order -------*- C++ -*-===//

#ifndef KCLC_IR_REWRITE_ROTATESOURCELOOPS_H
#define KCLC_IR_REWRITE_ROTATESOURCELOOPS_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace llvm {
class BasicBlock;
class Function;

namespace KGPU {

/// Rotates loops with a block that \p Communicates, so that the exit condition
/// is at the end of an iteration:
///
///   for (i = 0; i < n; ++i)     i = 0;
///     f(i);                     if (i < n)
///                                 do f(i); while (++i < n);
///
/// LLVM's LoopRotate would do that, which saves a jump per iteration and allows
/// the condition to overlap with the loop body, but not after gates have been
/// added. Blocks have to be in source order, and must not use values of each
/// other.
void rotateLoops(Function &F,
                 function_ref<bool(const BasicBlock &)> Communicates);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_ROTATESOURCELOOPS_H
