//===- WaveClock.h - Cycle model of a wave ----------------------*- C++ -*-===//
//
// Estimates how long the instructions of a region take in a given order. It
// separates busy cycles, in which no other wave can issue, from stalls, in
// which the wave waits for a slow unit and other waves can. In both cases it
// adds a lower bound for the instructions that aren't issued yet, so that a
// scheduler can stop early.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H
#define KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class MachineInstr;

namespace KGPU {

/// The unit that executes an instruction.
enum class IssueUnit : uint8_t {
  None, ///< For pseudo instructions without an instruction word.
  ALU,
  Scalar,
  Sync,
  EFU,
  LocalMemory,
  FarMemory,
  Texture
};

IssueUnit getIssueUnit(const MachineInstr &MI);

/// Whether all users of the results have to wait at a sync flag.
bool isSlow(IssueUnit Unit);
/// Whether they have to wait at a long sync.
bool hasLongSync(IssueUnit Unit);

/// The minimum number of cycles from issuing an instruction to the end of a
/// long or short sync after it. A short sync after units with a long one only
/// waits until these have read their operands.
unsigned getMinLatency(IssueUnit Unit, bool IsLongSync);

/// An instruction in the dependence graph of its region.
struct IssueNode {
  /// A dependence of node \p To on this one.
  struct Edge {
    unsigned To;
    unsigned Distance; ///< Minimum cycles between issuing both.
    bool NeedsShortSync, NeedsLongSync;
    bool IsData;
  };

  IssueUnit Unit = IssueUnit::None;
  /// Cycles until operands from before the region are available: those of the
  /// ALU and those of slow units.
  unsigned Delay = 0, SlowDelay = 0;
  /// Minimum cycles from issuing it to the end of the region, for later uses.
  unsigned ExitLatency = 0;
  /// Length of the critical path from the node to the code after the region,
  /// without and with the waits for slow units.
  unsigned Height = 0, HeightWithStalls = 0;
  unsigned NumPreds = 0;
  SmallVector<Edge, 4> Succs;
};

class WaveClock {
public:
  explicit WaveClock(ArrayRef<IssueNode> Nodes);

  /// The cycles between the last issued instruction and a node.
  struct Wait {
    unsigned Idle;  ///< Cycles in which no wave can issue.
    unsigned Stall; ///< Cycles in which other waves can issue.
    bool NeedsShortSync, NeedsLongSync;
  };
  /// All predecessors of \p Node have to be issued.
  Wait getWait(unsigned Node) const;
  void issue(unsigned Node);

  /// The cycles in which no other wave can issue, up to the code after the
  /// region. A lower bound if nodes remain to be issued.
  unsigned getBusy() const {
    return Slots + NumOthersLeft + std::max(End, Passed + NumALULeft) - Passed;
  }
  /// The cycles in which other waves can issue. A lower bound if nodes remain
  /// to be issued.
  unsigned getStalls() const {
    const unsigned Busy = getBusy();
    return std::max(EndWithStalls, Busy + Stalls) - Busy;
  }

private:
  /// The requirements of a node, by its predecessors that have been issued.
  struct Need {
    unsigned Start; ///< In Passed cycles.
    /// The value of NumIssued after the last predecessor for which the node
    /// needs a short or long sync.
    unsigned ShortSync = 0, LongSync = 0;
  };

  ArrayRef<IssueNode> Nodes;
  SmallVector<Need, 64> Needs;
  /// Instruction words that remain to be issued.
  unsigned NumALULeft = 0, NumOthersLeft = 0;
  unsigned NumIssued = 0, Slots = 0, Stalls = 0;
  /// Cycles that count for the latency of arithmetic: idle ones, and those in
  /// which the ALU issues. Instructions of slow units may take no time.
  unsigned Passed = 0;
  /// The earliest start of the next blocks, in Passed cycles and in all cycles.
  unsigned End = 0, EndWithStalls = 0;
  /// The value of NumIssued at the last short and long sync.
  unsigned LastShortSync = 0, LastLongSync = 0;
  /// The cycles at which a sync would end, and at which the memory unit can
  /// accept the next access.
  unsigned ShortSyncEnd = 0, LongSyncEnd = 0, MemoryFree = 0;
};

inline WaveClock::Wait WaveClock::getWait(unsigned Node) const {
  const Need &N = Needs[Node];
  Wait Result = {std::max(N.Start, Passed) - Passed, 0,
                 N.ShortSync > LastShortSync, N.LongSync > LastLongSync};
  const unsigned Now = Slots + Stalls + Result.Idle;
  unsigned Ready = std::max(Now, Nodes[Node].SlowDelay);
  if (Result.NeedsShortSync)
    Ready = std::max(Ready, ShortSyncEnd);
  if (Result.NeedsLongSync)
    Ready = std::max(Ready, LongSyncEnd);
  Result.Stall = Ready - Now;
  return Result;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H
