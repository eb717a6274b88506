//===- PredicatePressure.h - Conditions that wait for their branches ------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H

#include "llvm/ADT/SmallPtrSet.h"
#include <vector>

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// Counts the predicate registers that each block needs. Needs SSA form.
class PredicatePressure {
public:
  /// Blocks through which a condition may wait for its last branch.
  static constexpr unsigned LongestLife = 64;

  explicit PredicatePressure(const MachineFunction &MF);
  /// Lets the condition of \p Earlier live on for the readers of \p MI, if that
  /// is not for long and the registers last.
  bool share(const MachineInstr &Earlier, const MachineInstr &MI);

private:
  using Blocks = SmallPtrSet<const MachineBasicBlock *, 16>;

  static bool addLife(const MachineInstr &Condition,
                      const MachineBasicBlock &Start, Blocks &Life);
  void count(const Blocks &Life, int Change);

  std::vector<unsigned> Counts; ///< by the block's number
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H
