//===- Latencies.h - Latencies of the execution units -----------*- C++ -*-===//
//
// Passes use these numbers to schedule instructions, to unroll loops and to
// choose the wave size. They never affect correctness: LatencyCalculator.cpp
// has the required waits.
//
// The numbers are estimates, not measured on the hardware. Their order matters
// more than their values: where they are wrong, programs are slower than they
// could be. To measure a unit, run a kernel with a long chain of its
// instructions, each of which uses the result of the one before, and divide the
// cycles between two reads of the clock by the length of the chain.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_LATENCIES_H
#define KCLC_CHIP_LATENCIES_H

namespace llvm {
namespace KGPU {
/// Cycles from issue to result. For arithmetic, LatencyCalculator.cpp has the
/// exact rules; this is the most frequent case.
namespace Latency {
constexpr unsigned ALU = 4;
constexpr unsigned Scalar = 4;
constexpr unsigned EFU = 10; ///< Special functions.
constexpr unsigned LocalMemory = 13;
constexpr unsigned FarMemory = 23; ///< Global and private memory.
constexpr unsigned Texture = 47;
} // namespace Latency

/// Cycles for which an access to memory or a texture occupies the memory unit.
constexpr unsigned CyclesPerAccess = 4;
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_LATENCIES_H
