//===- ConditionHoisting.h - Hoist branch conditions to dominators --------===//

#ifndef KCLC_CODEGEN_SCHEDULE_CONDITIONHOISTING_H
#define KCLC_CODEGEN_SCHEDULE_CONDITIONHOISTING_H

#include "llvm/ADT/Optional.h"

namespace llvm {
class MachineBasicBlock;
class MachineDominatorTree;
class MachineInstr;
class MachineLoopInfo;

namespace KGPU {

/// The unused predicate registers at the end of a block. There are only four
/// predicate registers, and hoisting isn't profitable if the allocator then has
/// to spill one of them. Computed on demand.
class FreePredicates {
public:
  FreePredicates(const MachineBasicBlock &Block,
                 MachineDominatorTree &Dominators)
      : Block(Block), Dominators(Dominators) {}
  /// Whether there is a predicate register for the result of \p MI, or it needs
  /// none.
  bool fits(const MachineInstr &MI);
  /// Marks the predicate register for the result of \p MI as used, if it needs
  /// one.
  void take(const MachineInstr &MI);

private:
  unsigned countUsed() const;

  const MachineBasicBlock &Block;
  MachineDominatorTree &Dominators;
  Optional<unsigned> Used;
};

/// Hoists the branch condition of \p Block, a join or a latch, to its immediate
/// dominator. Does that only if the branch has to wait for the condition. Needs
/// SSA form.
bool hoistCondition(MachineBasicBlock &Block, const MachineLoopInfo &Loops,
                    MachineDominatorTree &Dominators);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_CONDITIONHOISTING_H
