//===- SpeculationCost.h - What both arms of a branch may cost --*- C++ -*-===//
//
// Instructions that all lanes compute, although only some asked for them. Users
// can say what that may cost: by options, by the kernel's scheduler hint, or by
// flags of the module.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_SPECULATIONCOST_H
#define KCLC_TRANSFORMS_FLOW_SPECULATIONCOST_H

namespace llvm {
class BasicBlock;
class Function;
class Instruction;

namespace KGPU {

class SpeculationCost {
public:
  explicit SpeculationCost(const Function &F);

  /// Whether somebody has chosen limits: without them machine code shows better
  /// what to choose between.
  bool isChosen() const { return Chosen; }
  /// Whether \p Arm, but for the pixels it discards, may run in any case.
  bool isCheap(const BasicBlock &Arm) const;
  /// Instructions that a branch may skip where all lanes take the same path.
  unsigned getLongestSkippedArm() const { return LongestSkippedArm; }

private:
  unsigned getCost(const Instruction &I) const;

  static constexpr unsigned Never = ~0u;
  unsigned Limit, ShuffleVector = Never, LongestSkippedArm = 7;
  bool FloatsAreCheap = false, Chosen;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_SPECULATIONCOST_H
