//===- LatencyVisitor.h - What one instruction has to wait for --*- C++ -*-===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H
#define KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H

#include "CodeGen/Late/Latency/LatencyState.h"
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
  LatencyVisitor(const KGPUTargetMachine &TM, LatencyHandlerState &State)
      : TM(TM), State(State) {}

  /// The waits of a block, in the order of its instructions. The state must be
  /// that at its start.
  std::vector<LatencyHandlerFullDep> visitBlock(MachineBasicBlock &MBB,
                                                bool IsInPreamble);

private:
  void waitAtFunctionEntry(MachineBasicBlock &MBB);
  void visitInstr(MachineInstr &MI, bool IsInPreamble);
  LatencyDepRequirements getFixedNeeds(const MachineInstr &MI,
                                       bool IsInPreamble) const;

  const KGPUTargetMachine &TM;
  LatencyHandlerState &State;
  std::vector<LatencyHandlerFullDep> Deps;
};

/// Attaches the wait to instructions that can carry it, or to a new NOP.
void attachLatency(const LatencyHandlerFullDep &Dep);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H
