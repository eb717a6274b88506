//===- RegisterAllowance.h - Registers that schedulers may use --*- C++ -*-===//
//
// Values that wait for their readers occupy registers, and every register costs
// waves, which hide the latency of memory better than any order of
// instructions.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H
#define KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H

#include "llvm/CodeGen/MachineBasicBlock.h"
#include "llvm/CodeGen/SlotIndexes.h"
#include <vector>

namespace llvm {
class KGPUTargetMachine;
class LiveIntervals;
class MachineFunction;

namespace KGPU {

/// The most general registers of each width that are live at once.
struct RegisterPressure {
  unsigned Full, Half;
};

/// How many registers are live in each place of a function. That stays true
/// between the regions of a scheduler, which moves instructions within them.
class RegisterPressures {
public:
  RegisterPressures(const MachineFunction &MF, const LiveIntervals &Intervals);

  /// Anywhere.
  RegisterPressure getMost() const { return Most; }
  /// In front of an instruction.
  RegisterPressure getLive(SlotIndex Instruction) const;

private:
  struct Span {
    SlotIndex Start;
    RegisterPressure Live;
  };
  /// From one instruction to the next that changes the number.
  std::vector<Span> Spans;
  RegisterPressure Most = {0, 0};
};

/// Whether there are no more than \p Allowance in a region, of which \p Before
/// are live in front of it. Debug instructions may stand on neither end.
bool fits(MachineBasicBlock::const_iterator First,
          MachineBasicBlock::const_iterator Last,
          const LiveIntervals &Intervals, RegisterPressure Before,
          RegisterPressure Allowance);

/// How far the pressure of \p MF may grow until it would cost a wave that
/// counts, or with \p HalvesWaves more than every second one.
RegisterPressure getAllowance(const MachineFunction &MF, RegisterPressure Now,
                              bool HalvesWaves = false);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H
