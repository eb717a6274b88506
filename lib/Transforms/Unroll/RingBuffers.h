//===- RingBuffers.h - Unroll loops over private ring buffers ---*- C++ -*-===//
//
// SROA can't promote a private array with variable indexes. But if a loop uses
// the array as a ring buffer, its indexes repeat after some iterations.
// Unrolled by that number of iterations, the loop only has constant indexes,
// and the array can be promoted to registers:
//
//   for (i = 0; i < 4096; i++)
//     w[i & 15] += w[(i + 9) & 15];       unrolled 16 times
//
// This finds the unroll factor; UnrollPlan.cpp passes it to LLVM's unroller.
// Also peels the first iterations of loops that have a branch for filling the
// buffer, such as `if (i < 16)`.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H
#define KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H

namespace llvm {
class DominatorTree;
class Loop;
class LoopInfo;
class ScalarEvolution;

namespace KGPU {

/// Returns the unroll factor that makes the indexes of private arrays in \p L
/// constant, or 0 if \p L shouldn't be unrolled for that.
unsigned getRingUnrollFactor(const Loop &L, ScalarEvolution &SE);

/// Peels the first \p Iterations of \p L, which fill the buffer, if a branch in
/// \p L has one outcome in these and the other one in all later iterations. The
/// condition of the branch is then constant in the peeled iterations, and also
/// in the remaining loop.
void peelFirstRound(Loop &L, unsigned Iterations, LoopInfo &Loops,
                    ScalarEvolution &SE, DominatorTree &DT);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H
