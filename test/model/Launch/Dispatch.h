//===- Dispatch.h - Run an ND-range ---------------------------------------===//

#ifndef KCLC_MODEL_DISPATCH_H
#define KCLC_MODEL_DISPATCH_H

#include "Wave.h"

class LineTable;

namespace model {

/// The largest number of processors. Each runs one work-group at a time.
constexpr unsigned MaxProcessors = 6;

/// Unused dimensions have size 1 and offset 0.
struct Range {
  unsigned Dimensions = 1;
  uint32_t Global[3] = {1, 1, 1};
  uint32_t Local[3] = {1, 1, 1};
  uint32_t Offset[3] = {0, 0, 0};

  uint32_t groups(unsigned Dimension) const {
    return (Global[Dimension] + Local[Dimension] - 1) / Local[Dimension];
  }
};

/// The registers that contain IDs and sizes when a wave starts, as 4 * n +
/// component. Uniform registers are numbered from 192. NotUsed if the program
/// doesn't read the value.
struct LaunchRegisters {
  static constexpr uint32_t NotUsed = ~0u;
  uint32_t LocalId = 0;
  uint32_t LocalLinearId = NotUsed;
  uint32_t LocalSize = NotUsed;
  uint32_t LocalOffset = NotUsed;
  uint32_t GroupId = NotUsed;
};

struct DispatchOptions {
  /// If set, prints each executed instruction.
  llvm::raw_ostream *Trace = nullptr;
  /// A wave that executes more instructions is reported as an infinite loop.
  uint64_t MaxSteps = uint64_t(1) << 25;
  Latencies Latency;
  /// If set, the cycles of all waves are added here.
  CycleCounts *Cycles = nullptr;
  /// The seed of a random schedule, in which several work-groups and all their
  /// waves run interleaved. 0 runs one group after the other, and its waves in
  /// turn.
  unsigned Order = 0;
  /// If set, reports loads of values that another wave has stored without a
  /// fence.
  llvm::raw_ostream *Unreleased = nullptr;
  /// If set, faults name the source line instead of the instruction's address.
  const LineTable *Lines = nullptr;
};

/// Runs all work-groups. Returns a description of the first fault, with its
/// instruction, address and work-item, or an empty string.
std::string dispatch(Program &P, GlobalMemory &Global, const Range &R,
                     const LaunchRegisters &Registers, uint32_t LocalBytes,
                     const DispatchOptions &Options = {});

} // namespace model

#endif // KCLC_MODEL_DISPATCH_H
