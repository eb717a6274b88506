//===- RegisterAllowance.h - Registers that schedulers may use --*- C++ -*-===//
//
// Values that wait for their readers occupy registers, and every register costs
// waves, which hide the latency of memory better than any order of
// instructions.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H
#define KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H

#include "llvm/CodeGen/SlotIndexes.h"

namespace llvm {
class KGPUTargetMachine;
class LiveIntervals;
class MachineFunction;

namespace KGPU {

/// The most general registers of each width that are live at once.
struct RegisterPressure {
  unsigned Full, Half;
};

/// In the whole function.
RegisterPressure getPressure(const MachineFunction &MF,
                             const LiveIntervals &Intervals);
/// Whether there are no more than \p Allowance between two places of a block.
bool fits(const MachineFunction &MF, const LiveIntervals &Intervals,
          SlotIndex Begin, SlotIndex End, RegisterPressure Allowance);

/// How far the pressure of \p MF may grow until it would cost a wave that
/// counts, or with \p HalvesWaves more than every second one.
RegisterPressure getAllowance(const MachineFunction &MF, RegisterPressure Now,
                              bool HalvesWaves = false);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H
