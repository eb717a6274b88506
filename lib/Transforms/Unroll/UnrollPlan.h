//===- UnrollPlan.h - Choose unroll factors ---------------------*- C++ -*-===//
//
// Chooses a factor for each loop, and marks the loop with it for LLVM's
// unroller. Pragmas, options and metadata of drivers come first. Otherwise,
// loops are fully unrolled if that makes the indexes of private arrays constant
// (ArrayLoops.h), or folds so much that the code remains short (LoopNest.h).
// They are partially unrolled for ring buffers (RingBuffers.h), to hide
// latency, or to merge loads (PartialUnrolling.h). The unroller decides about
// the rest.
//
// Without this, real programs run about 1 % longer, and some kernels 1.5 times
// as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H
#define KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H

namespace llvm {
class FunctionPass;

namespace KGPU {
/// Options of the user; -1 if not given.
struct UnrollOptions {
  int Threshold = -1;       ///< The maximum size of an unrolled loop.
  int Count = -1;           ///< The factor of innermost loops without a pragma.
  int PragmaThreshold = -1; ///< For loops with a pragma, if it is higher.
};
} // namespace KGPU

/// Has to run before the unroller. Also peels some loops.
FunctionPass *createUnrollPlanPass(const KGPU::UnrollOptions &Options);

} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H
