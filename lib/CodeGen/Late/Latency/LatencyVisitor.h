//===- LatencyVisitor.h - Compute the wait of each instruction --*- C++ -*-===//
//
// The transfer function of the data-flow analysis in LatencyHandler.cpp, which
// finds out where the code has to wait for register accesses that are still
// pending. Visits the instructions of a block in order, computes how long each
// has to wait, and adds its own accesses to the pending ones (LatencyState.h).
//
// Once the analysis is complete, attachLatency() encodes each wait: as sync
// flags of the instruction, as idle cycles of the previous one, or as a NOP.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H
#define KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H

#include "CodeGen/Late/Latency/CallTiming.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

namespace llvm {
namespace KGPU {

/// The cycles and sync flags to wait for before \c Use is executed, or with \c
/// IsAfter directly after it.
struct LatencyHandlerFullDep {
  MachineInstr *Use;
  bool IsAfter;
  LatencyDepRequirements Needs;
};

/// Visits the instructions of a block in their order, and updates the state.
class LatencyVisitor {
public:
  /// \p IsKnown: callers of the function are compiled later, and use the record
  /// of its first accesses (getFirstAccesses()) to wait no longer than needed.
  LatencyVisitor(const MachineFunction &MF, LatencyHandlerState &State,
                 CallTimings &Calls, bool IsKnown);

  /// Returns the waits in \p MBB, in the order of its instructions. Before, \c
  /// State has to be the state at the start of \p MBB.
  std::vector<LatencyHandlerFullDep> visitBlock(MachineBasicBlock &MBB,
                                                bool IsInPreamble);

  /// Has to be called if \p MBB has got new instructions since its last visit.
  void forget(const MachineBasicBlock &MBB) { Instrs[MBB.getNumber()].clear(); }

  ArrayRef<LatencyAccess> getFirstAccesses() const { return FirstAccesses; }

private:
  LatencyDepRequirements getEntryNeeds(const MachineBasicBlock &Entry) const;
  void waitAtFunctionEntry(MachineBasicBlock &MBB);
  LatencyDepRequirements getCalleeNeeds(const CallTiming &Callee);
  unsigned getNopsAfterFirstAccesses(const MachineInstr &MI) const;
  void recordFirstAccesses(const LatencyInstr &Instr, unsigned Nops);
  void visitInstr(const LatencyInstr &Instr, bool IsInPreamble);
  LatencyDepRequirements getFixedNeeds(const MachineInstr &MI,
                                       bool IsInPreamble) const;

  const KGPUTargetMachine &TM;
  LatencyHandlerState &State;
  CallTimings &Calls;
  const bool IsKnown;
  /// The instructions of each visited block, by block number.
  std::vector<std::vector<LatencyInstr>> Instrs;
  std::vector<LatencyHandlerFullDep> Deps;
  SmallVector<LatencyAccess, 8> FirstAccesses;
  /// The cycles since the start of the function. At least CallBoundaryCycles in
  /// all blocks but the entry, and if callers don't use the timing of the
  /// function: accesses are only recorded for callers while this is less.
  unsigned Age = 0;
};

/// Encodes a wait in adjacent instructions if possible, or inserts a NOP.
void attachLatency(const LatencyHandlerFullDep &Dep);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_LATE_LATENCY_LATENCYVISITOR_H
