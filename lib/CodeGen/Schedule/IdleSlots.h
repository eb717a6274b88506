//===- IdleSlots.h - Cycles in which a branch waits -------------*- C++ -*-===//

#ifndef KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H
#define KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H

#include "CodeGen/Schedule/IssueDistance.h"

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
  /// Whether \p MI goes into one of them. What would start later than the
  /// branch keeps that waiting: only what \p IsNeeded on both paths may.
  bool take(const MachineInstr &MI, bool IsNeeded) {
    const bool IsEarly = Starts.add(MI) < BranchStart || IsNeeded;
    Left -= IsEarly && Left;
    LeftAtEnd -= IsEarly && LeftAtEnd;
    return IsEarly;
  }

private:
  EarliestStarts Starts;
  unsigned Left = 0, LeftAtEnd = 0, BranchStart = 0;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_IDLESLOTS_H
