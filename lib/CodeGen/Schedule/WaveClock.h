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

/// An instruction among those of its region.
struct IssueNode {
  /// What it has to come behind, and why.
  struct Edge {
    unsigned From;
    unsigned Distance; ///< Cycles from the start of the other one.
    bool WaitsForNear, WaitsForFar;
    bool IsData;
  };

  IssueUnit Unit = IssueUnit::None;
  /// Cycles until earlier blocks have computed what it reads, and until their
  /// slow units have.
  unsigned Delay = 0, SlowDelay = 0;
  unsigned Rest = 0; ///< Cycles that its readers behind the region want.
  SmallVector<Edge, 4> Before;
  SmallVector<unsigned, 4> Behind;
};

class WaveClock {
public:
  explicit WaveClock(ArrayRef<IssueNode> Nodes)
      : Nodes(Nodes), Places(Nodes.size(), ~0u), Starts(Nodes.size()) {}

  /// What the wave would do before it can issue a node.
  struct Wait {
    unsigned Idle = 0;  ///< Cycles lost to all waves.
    unsigned Stall = 0; ///< Cycles in which others have their turn.
    bool IsForNear = false, IsForFar = false;
  };
  Wait getWait(unsigned Node) const;
  void issue(unsigned Node);

  /// Cycles up to now that no other wave can use, with those before the next
  /// blocks can go on.
  unsigned getBusy() const;
  unsigned getStalls() const { return Stalls; }

private:
  ArrayRef<IssueNode> Nodes;
  SmallVector<unsigned, 64> Places; ///< How many came before each.
  SmallVector<unsigned, 64> Starts;
  unsigned NumIssued = 0, Slots = 0, Stalls = 0;
  /// Cycles that later instructions can rely on: slow units may take theirs at
  /// once.
  unsigned Passed = 0;
  /// How many had been issued at the last waits.
  unsigned LastNear = 0, LastFar = 0;
  unsigned NearReady = 0, FarReady = 0, MemoryFree = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_WAVECLOCK_H
