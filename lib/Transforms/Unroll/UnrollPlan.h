//===- UnrollPlan.h - Choose unroll factors ---------------------*- C++ -*-===//
//
// Chooses unroll factors, and adds them to the metadata of the loops for LLVM's
// unroller, which runs later. The first of these that applies determines the
// factor:
// - a pragma, unless the unrolled loop would exceed the user's limit for these
//   loops; a factor that would take too long to compile is lowered,
// - options, and metadata of drivers,
// - full unrolling, if that makes the indexes of private arrays constant
//   (ArrayLoops.h), or if the code is short after folding (LoopNest.h),
// - partial unrolling, for ring buffers (RingBuffers.h), to hide latency, or to
//   merge loads (PartialUnrolling.h).
//
// LLVM's unroller decides about all other loops: it fully unrolls those that
// are short enough. In kernels, UnrollNests.cpp has usually unrolled short
// nests before in which an induction variable determines the trip count of an
// inner loop.
//
// This pass also removes the back edges of loops with a single iteration, and
// peels some loops. It unrolls loops itself whose trip count is unknown, but
// the same in all lanes. Short loops over rows get 16 copies: of up to 15
// iterations that remain, another loop executes most, four at once.
//
// Without this, real programs run about 1 % longer, and some kernels run 1.5
// times as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H
#define KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H

namespace llvm {
class Function;
class FunctionPass;
class Loop;
class ScalarEvolution;

namespace KGPU {
/// Options of the user; -1 if not given.
struct UnrollOptions {
  int Threshold = -1;       ///< The maximum size of an unrolled loop.
  int Count = -1;           ///< The factor of innermost loops without a pragma.
  int PragmaThreshold = -1; ///< For loops with a pragma, if it is higher.
};

/// Whether \p F will be inlined. In its callers, trip counts may be constant.
bool willBeInlined(const Function &F);

/// Whether \p L is one of many loops of unknown trip count in the same outer
/// loop: each takes a small part of the time, and their trip counts occupy many
/// registers.
bool isOneOfMany(const Loop &L, ScalarEvolution &SE);
} // namespace KGPU

/// Has to run before the unroller. Also peels some loops.
FunctionPass *createUnrollPlanPass(const KGPU::UnrollOptions &Options);

} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_UNROLLPLAN_H
