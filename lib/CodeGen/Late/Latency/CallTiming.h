//===- CallTiming.h - Track pending registers across calls ------*- C++ -*-===//
//
// At its start and end, a called function waits by sync flags for the slow
// units. If its callers know nothing about it, it also has to wait until no ALU
// result is pending. But most functions are compiled before their callers.
// These then only wait for the registers that the callee accesses in its first
// cycles, and after the call for its late results.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_CALLTIMING_H
#define KCLC_CODEGEN_LATE_LATENCY_CALLTIMING_H

#include "CodeGen/Late/Latency/LatencyState.h"
#include <map>
#include <set>

namespace llvm {
class Function;
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// The accesses at the start and end of a function.
struct CallTiming {
  /// The accesses in the first cycles, with offsets from the start of the
  /// function.
  SmallVector<LatencyAccess, 8> FirstAccesses;
  /// The accesses that are pending at the returns.
  LatencyHandlerBlockState AtReturn;
};

/// The timings of the functions that have been compiled.
class CallTimings {
public:
  void clear() {
    Finished.clear();
    CalledBefore.clear();
  }
  /// Whether all callers of \p MF can use its timing, since none has been
  /// compiled before.
  bool isKnownToCallers(const MachineFunction &MF) const;
  void finish(const Function &F, CallTiming Timing) {
    Finished[&F] = std::move(Timing);
  }
  /// Returns the timing of the callee. If it is null, the callee has to wait
  /// itself.
  const CallTiming *find(const MachineInstr &Call);

private:
  std::map<const Function *, CallTiming> Finished;
  /// Functions that were called before they were compiled.
  std::set<const Function *> CalledBefore;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_CALLTIMING_H
