//===- WaveClock.h - What one wave has under way ----------------*- C++ -*-===//
//
// Counts the cycles that the instructions of a region take in some order: those
// in which the wave keeps others from issuing, and those in which it waits for
// a slow unit while others have their turn.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H
#define KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class MachineInstr;

namespace KGPU {

/// What executes an instruction.
enum class IssueUnit : uint8_t {
  None, ///< It leaves no word behind.
  ALU,
  Scalar,
  Sync,
  EFU,
  LocalMemory,
  FarMemory,
  Texture
};

IssueUnit getIssueUnit(const MachineInstr &MI);

/// Results of these come when a wait for all of them is over.
bool isSlow(IssueUnit Unit);
bool isFar(IssueUnit Unit);

/// Cycles from the end of an access to that of a wait for it: for its result,
/// or where it is \p OfFar units and the wait isn't, until it has read its
/// operands.
unsigned getLeastLatency(IssueUnit Unit, bool OfFar);

/// An instruction among those of its region.
struct IssueNode {
  /// What has to come behind it, and why.
  struct Edge {
    unsigned To;
    unsigned Distance; ///< Cycles from the start to that of the other one.
    bool WaitsForNear, WaitsForFar;
    bool IsData;
  };

  IssueUnit Unit = IssueUnit::None;
  /// Cycles until earlier blocks have computed what it reads, and until their
  /// slow units have.
  unsigned Delay = 0, SlowDelay = 0;
  unsigned Rest = 0; ///< Cycles that its readers behind the region want.
  /// Cycles from its start until all that depends on it is over, as other waves
  /// see it, and with the waits for slow units.
  unsigned Height = 0, HeightWithStalls = 0;
  unsigned NumBefore = 0; ///< Edges that lead to it.
  SmallVector<Edge, 4> Behind;
};

class WaveClock {
public:
  explicit WaveClock(ArrayRef<IssueNode> Nodes);

  /// What the wave would do before it can issue a node.
  struct Wait {
    unsigned Idle;  ///< Cycles lost to all waves.
    unsigned Stall; ///< Cycles in which others have their turn.
    bool IsForNear, IsForFar;
  };
  /// Once all that the node has to come behind has been issued.
  Wait getWait(unsigned Node) const;
  void issue(unsigned Node);

  /// Cycles that no other wave can use, with those before the next blocks can
  /// go on. What is left to issue counts with the least that it takes.
  unsigned getBusy() const {
    return Slots + OthersLeft + std::max(End, Passed + ALULeft) - Passed;
  }
  /// Cycles in which others have their turn, with the least to come.
  unsigned getStalls() const {
    const unsigned Busy = getBusy();
    return std::max(EndWithStalls, Busy + Stalls) - Busy;
  }

private:
  /// What a node has to wait for, as far as that has been issued.
  struct Need {
    unsigned Start;
    /// How many had been issued with the last ones whose results it needs.
    unsigned Near = 0, Far = 0;
  };

  ArrayRef<IssueNode> Nodes;
  SmallVector<Need, 64> Needs;
  unsigned ALULeft = 0, OthersLeft = 0; ///< Words that have yet to be issued.
  unsigned NumIssued = 0, Slots = 0, Stalls = 0;
  /// Cycles that later instructions can rely on: slow units may take theirs at
  /// once.
  unsigned Passed = 0;
  /// When the next blocks can go on at the earliest, in cycles that have passed
  /// and in all.
  unsigned End = 0, EndWithStalls = 0;
  /// How many had been issued at the last waits.
  unsigned LastNear = 0, LastFar = 0;
  unsigned NearReady = 0, FarReady = 0, MemoryFree = 0;
};

inline WaveClock::Wait WaveClock::getWait(unsigned Node) const {
  const Need &N = Needs[Node];
  Wait Result = {std::max(N.Start, Passed) - Passed, 0, N.Near > LastNear,
                 N.Far > LastFar};
  const unsigned Now = Slots + Stalls + Result.Idle;
  unsigned Ready = std::max(Now, Nodes[Node].SlowDelay);
  if (Result.IsForNear)
    Ready = std::max(Ready, NearReady);
  if (Result.IsForFar)
    Ready = std::max(Ready, FarReady);
  Result.Stall = Ready - Now;
  return Result;
}

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H
