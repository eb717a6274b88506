//===- RingBuffers.h - Loops that go round in a private array ---*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H
#define KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H

namespace llvm {
class DominatorTree;
class Loop;
class LoopInfo;
class ScalarEvolution;

namespace KGPU {

/// How many iterations of \p L go once through a private array that it uses as
/// a ring, as in w[(i + 9) & 15]. That many copies of the loop know their
/// elements, which then can be registers. 0 if there is none, or if something
/// else needs it to be in memory.
unsigned countIterationsOfRing(const Loop &L, ScalarEvolution &SE);

/// Puts the first \p Iterations of \p L, which fill the ring, in front of it if
/// a branch asks for them: neither they nor the others need it then.
void separateFirstRound(Loop &L, unsigned Iterations, LoopInfo &Loops,
                        ScalarEvolution &SE, DominatorTree &DT);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_RINGBUFFERS_H
