//===- PredicatePressure.h - Pressure on predicate registers ----*- C++ -*-===//
//
// There are only four predicate registers, and spilling one takes branches. So
// common subexpression elimination checks here whether a predicate can replace
// a later one without too many being live at once.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H
#define KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H

#include "llvm/ADT/SmallPtrSet.h"
#include <vector>

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineInstr;

namespace KGPU {

/// The number of predicate registers that are live in each block. Needs SSA
/// form.
class PredicatePressure {
public:
  /// The most blocks in which a shared condition may be live.
  static constexpr unsigned MaxLiveBlocks = 64;

  explicit PredicatePressure(const MachineFunction &MF);
  /// Checks whether the result of \p Earlier can also replace that of \p MI,
  /// without a live range that is too long, or too many live predicates. If so,
  /// updates the pressure as if that had happened, and returns true.
  bool tryShare(const MachineInstr &Earlier, const MachineInstr &MI);

private:
  using Blocks = SmallPtrSet<const MachineBasicBlock *, 16>;

  static bool addLiveBlocks(const MachineInstr &Condition,
                            const MachineBasicBlock &Start, Blocks &Live);
  void addPressure(const Blocks &Live, int Change);

  std::vector<unsigned> NumLive; ///< By block number.
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_CONDITIONS_PREDICATEPRESSURE_H
