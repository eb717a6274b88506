//===- IdleSlots.h - Cycles in which a branch waits -------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H
#define KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H

#include "CodeGen/Schedule/IssueDistance.h"
#include "llvm/ADT/BitVector.h"

namespace llvm {
class MachineBasicBlock;

namespace KGPU {

/// The slots for which a block has no instruction until its branch can issue.
class IdleSlots {
public:
  /// \p IgnoresSlowUnits: as the other waves see it. \p KeepsOrder: the
  /// instructions have more or less their final one.
  IdleSlots(const MachineBasicBlock &Block, bool IgnoresSlowUnits,
            bool KeepsOrder = false);
  unsigned count() const { return Left; }
  /// Those behind all instructions, if these keep their order.
  unsigned countAtEnd() const { return LeftAtEnd; }
  /// Whether \p MI goes into one of them. What has none left when its operands
  /// are there keeps the branch waiting: only what \p IsNeeded on both paths
  /// may.
  bool take(const MachineInstr &MI, bool IsNeeded);

private:
  /// The first free slot from \p Start on, which is taken from now on.
  unsigned occupy(unsigned Start);
  /// When the operands of \p MI are there, and nobody needs what its result
  /// overwrites.
  unsigned getEarliest(const MachineInstr &MI);

  EarliestStarts Starts;
  BitVector Taken; ///< Those until the branch.
  unsigned Left = 0, LeftAtEnd = 0;
  /// What keeps its order, with its slots.
  SmallVector<std::pair<const MachineInstr *, unsigned>, 0> Order;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H
