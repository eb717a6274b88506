//===- IdleSlots.h - Find idle issue slots before a branch ------*- C++ -*-===//
//
// A branch waits for its condition, and the block often has too few
// instructions to fill that time. Counts the issue slots that remain empty, and
// assigns them to instructions that BranchFiller.cpp and other passes hoist
// into the block.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H
#define KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H

#include "CodeGen/Schedule/IssueDistance.h"
#include "llvm/ADT/BitVector.h"

namespace llvm {
class MachineBasicBlock;

namespace KGPU {

/// The issue slots of a block that remain empty while its branch waits for its
/// operands.
class IdleSlots {
public:
  /// \p IgnoresSlowUnits: don't count the latency of slow units, since other
  /// waves can issue during such waits. \p KeepsOrder: the instructions aren't
  /// scheduled again.
  IdleSlots(const MachineBasicBlock &Block, bool IgnoresSlowUnits,
            bool KeepsOrder = false);
  unsigned count() const { return NumFree; }
  /// The number of idle slots after the last instruction before the branch, if
  /// the instructions keep their order.
  unsigned countAtEnd() const { return NumFreeAtEnd; }
  /// Reserves a slot for \p MI, in which its operands are available. If there
  /// is none, \p MI would delay the branch: returns false then, unless
  /// \p IsNeeded on both paths.
  bool take(const MachineInstr &MI, bool IsNeeded);

private:
  /// Reserves and returns the first free slot from \p Start on.
  unsigned occupy(unsigned Start);
  /// The first slot in which the operands of \p MI are available, and in which
  /// it can follow all instructions of Order that it can't be swapped with.
  unsigned getEarliest(const MachineInstr &MI);

  EarliestStarts Starts;
  BitVector Taken; ///< By slot, up to the branch.
  unsigned NumFree = 0, NumFreeAtEnd = 0;
  /// The instructions of the block with their slots, if they keep their order.
  SmallVector<std::pair<const MachineInstr *, unsigned>, 0> Order;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H
