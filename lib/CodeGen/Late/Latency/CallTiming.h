//===- CallTiming.h - What calls need not wait for --------------*- C++ -*-===//
//
// A function that nobody knows has to wait at both ends until nothing is
// pending any more. Most are finished before their callers, though, who can
// then see which registers a function accesses at once and which results come
// late.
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

struct CallTiming {
  /// Those of the first cycles; their offsets count from the function's start.
  SmallVector<LatencyAccess, 8> FirstAccesses;
  /// What its returns leave pending.
  LatencyHandlerBlockState AtReturn;
};

/// The functions of a module so far.
class CallTimings {
public:
  void clear() {
    Finished.clear();
    HaveOldCallers.clear();
  }
  /// Whether all callers of \p MF will know its timing.
  bool isKnownToCallers(const MachineFunction &MF) const;
  void finish(const Function &F, CallTiming Timing) {
    Finished[&F] = std::move(Timing);
  }
  /// Null where the callee waits itself.
  const CallTiming *find(const MachineInstr &Call);

private:
  std::map<const Function *, CallTiming> Finished;
  std::set<const Function *> HaveOldCallers;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_CALLTIMING_H
