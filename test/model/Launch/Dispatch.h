//===- Dispatch.h - Runs an ND-range --------------------------------------===//

#ifndef KCLC_MODEL_DISPATCH_H
#define KCLC_MODEL_DISPATCH_H

#include "Wave.h"

namespace model {

/// Each runs one group at a time.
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

/// The registers in which a wave finds itself, as 4 * n + component; uniform
/// registers count from 192. NotUsed for those that the program does not read.
struct LaunchRegisters {
  static constexpr uint32_t NotUsed = ~0u;
  uint32_t LocalId = 0;
  uint32_t LocalLinearId = NotUsed;
  uint32_t LocalSize = NotUsed;
  uint32_t LocalOffset = NotUsed;
  uint32_t GroupId = NotUsed;
};

struct DispatchOptions {
  /// Every instruction goes here when set.
  llvm::raw_ostream *Trace = nullptr;
  /// Instructions that one wave may run before it counts as endless.
  uint64_t MaxSteps = uint64_t(1) << 25;
  Latencies Latency;
  /// What all waves spent is added here when set.
  CycleCounts *Cycles = nullptr;
  /// 0 runs groups one after the other, and their waves in turn. Other numbers
  /// choose an order in which several groups and all their waves interfere.
  unsigned Order = 0;
  /// Loads of what another wave has stored without a fence go here when set.
  llvm::raw_ostream *Unreleased = nullptr;
};

/// Runs all work-groups. Returns the first fault with its
/// instruction, address and work-item, or nothing.
std::string dispatch(Program &P, GlobalMemory &Global, const Range &R,
                     const LaunchRegisters &Registers, uint32_t LocalBytes,
                     const DispatchOptions &Options = {});

} // namespace model

#endif // KCLC_MODEL_DISPATCH_H
