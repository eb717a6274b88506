//===- RingBuffers.h - Unroll loops over private ring buffers ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H
#define KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H

namespace llvm {
class DominatorTree;
class Loop;
class LoopInfo;
class ScalarEvolution;

namespace KGPU {

/// Returns the unroll factor that makes the indexes of private ring buffers in
/// \p L constant, as of w[(i + 9) & 15], so that the arrays can be promoted to
/// registers: the number of iterations after which the indexes repeat. Returns
/// 0 if there is no such array, or if another access prevents that.
unsigned getRingUnrollFactor(const Loop &L, ScalarEvolution &SE);

/// Peels the first \p Iterations of \p L, which fill the buffer, if a branch
/// distinguishes them from the others: it folds in both loops then.
void peelFirstRound(Loop &L, unsigned Iterations, LoopInfo &Loops,
                    ScalarEvolution &SE, DominatorTree &DT);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H
