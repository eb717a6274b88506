//===- ConditionHoisting.h - Conditions in front of their blocks ----------===//

#ifndef KCLC_CODEGEN_SCHEDULE_CONDITIONHOISTING_H
#define KCLC_CODEGEN_SCHEDULE_CONDITIONHOISTING_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class MachineBasicBlock;
class MachineDominatorTree;
class MachineInstr;
class MachineLoopInfo;

namespace KGPU {

/// The few registers for predicates at the end of a block. What has no room
/// there costs more than it saves. Looks at the block when it is asked.
class PredicateRoom {
public:
  PredicateRoom(const MachineBasicBlock &Block,
                MachineDominatorTree &Dominators)
      : Block(Block), Dominators(Dominators) {}
  /// Whether the result of \p MI is something else, or fits in.
  bool fits(const MachineInstr &MI);
  void take(const MachineInstr &MI);

private:
  unsigned countUsed() const;

  const MachineBasicBlock &Block;
  MachineDominatorTree &Dominators;
  Optional<unsigned> Used;
};

/// Finds out earlier which way \p Block goes on, if it would have to wait for
/// that, and a block in front of it runs as often. Needs SSA form.
bool moveCondition(MachineBasicBlock &Block, const MachineLoopInfo &Loops,
                   MachineDominatorTree &Dominators);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_CONDITIONHOISTING_H
