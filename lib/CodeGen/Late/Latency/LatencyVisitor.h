//===- LatencyVisitor.h - What one instruction has to wait for --*- C++ -*-===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H
#define KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H

#include "CodeGen/Late/Latency/CallTiming.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

namespace llvm {
namespace KGPU {

/// A wait in front of \p Use, or behind it.
struct LatencyHandlerFullDep {
  MachineInstr *Use;
  bool IsAfter;
  LatencyDepRequirements Needs;
};

class LatencyVisitor {
public:
  /// \p IsKnown: callers know when the function accesses its registers.
  LatencyVisitor(const MachineFunction &MF, LatencyHandlerState &State,
                 CallTimings &Calls, bool IsKnown);

  /// The waits of a block, in the order of its instructions. The state must be
  /// that at its start.
  std::vector<LatencyHandlerFullDep> visitBlock(MachineBasicBlock &MBB,
                                                bool IsInPreamble);

  /// Needed before the next visit of a block that has got new instructions.
  void forget(const MachineBasicBlock &MBB) { Instrs[MBB.getNumber()].clear(); }

  ArrayRef<LatencyAccess> getFirstAccesses() const { return FirstAccesses; }

private:
  LatencyDepRequirements getEntryNeeds(const MachineBasicBlock &Entry) const;
  void waitAtFunctionEntry(MachineBasicBlock &MBB);
  LatencyDepRequirements getCalleeNeeds(const CallTiming &Callee);
  unsigned getNopsBeforeRest(const MachineInstr &MI) const;
  void recordFirstAccesses(const LatencyInstr &Instr, unsigned Nops);
  void visitInstr(const LatencyInstr &Instr, bool IsInPreamble);
  LatencyDepRequirements getFixedNeeds(const MachineInstr &MI,
                                       bool IsInPreamble) const;

  const KGPUTargetMachine &TM;
  LatencyHandlerState &State;
  CallTimings &Calls;
  const bool IsKnown;
  /// Those of each block that has been visited.
  std::vector<std::vector<LatencyInstr>> Instrs;
  std::vector<LatencyHandlerFullDep> Deps;
  SmallVector<LatencyAccess, 8> FirstAccesses;
  /// Cycles since the function has started, as long as they count.
  unsigned Age = 0;
};

/// Attaches the wait to instructions that can carry it, or to a new NOP.
void attachLatency(const LatencyHandlerFullDep &Dep);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H
