//===- Latencies.h - How long each unit takes to answer ---------*- C++ -*-===//
//
// What passes reckon with when they decide which loads start together, how
// often a loop is copied, or how many waves there should be. Right results
// never depend on these numbers: for slow units the code waits by flags.
//
// Nobody has measured them on the hardware. They are estimates of which the
// order matters, more than the size: where they are wrong, programs are slower
// than they could be. What would replace them is a kernel that runs alone, with
// a long chain of instructions of one unit, each of which needs the result of
// the one before: the cycles between two reads of the clock, divided by the
// length of the chain.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CHIP_LATENCIES_H
#define KCLC_CHIP_LATENCIES_H

namespace llvm {
namespace KGPU {
/// Cycles from an instruction's issue to its result. For arithmetic this is the
/// most frequent case of the rules in LatencyCalculator.cpp, which are exact.
namespace Latency {
constexpr unsigned ALU = 4;
constexpr unsigned Scalar = 4;
constexpr unsigned EFU = 10; ///< Special functions.
constexpr unsigned LocalMemory = 13;
constexpr unsigned FarMemory = 23; ///< Global and private.
constexpr unsigned Texture = 47;
} // namespace Latency

/// For which each access of memory or a texture keeps the memory unit.
constexpr unsigned CyclesPerAccess = 4;
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CHIP_LATENCIES_H
