//===- RegisterAllowance.h - Register pressure limits for schedulers ------===//
//
// Measures the register pressure of a function, and how far a scheduler may
// increase it without lowering occupancy too far. Hiding latency by scheduling
// makes live ranges longer, but other waves hide latency, too.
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

/// Numbers of live general registers.
struct RegisterPressure {
  unsigned Full, Half;
};

/// The highest pressure that schedulers may cause.
struct RegisterAllowance : RegisterPressure {
  /// The total in half registers, where both kinds share their storage: regions
  /// that need few full registers may use more half registers than \p Half. 0
  /// if no region may.
  unsigned Shared;
};

/// The register pressure at each instruction of a function. Scheduling doesn't
/// change it at the boundaries of regions, where it remains valid.
class RegisterPressures {
public:
  RegisterPressures(const MachineFunction &MF, const LiveIntervals &Intervals);

  /// The highest pressure in the function.
  RegisterPressure getMax() const { return Max; }
  /// The pressure before an instruction.
  RegisterPressure getLive(SlotIndex Instruction) const;

private:
  struct Span {
    SlotIndex Start;
    RegisterPressure Live;
  };
  /// Where the pressure changes, in program order: an instruction, and the
  /// pressure from there to the next change.
  std::vector<Span> Spans;
  RegisterPressure Max = {0, 0};
};

/// Whether the pressure between \p First and \p Last stays within \p Allowance.
/// Neither may be a debug instruction. \p LiveIns is the pressure before
/// \p First.
bool fits(MachineBasicBlock::const_iterator First,
          MachineBasicBlock::const_iterator Last,
          const LiveIntervals &Intervals, RegisterPressure LiveIns,
          RegisterAllowance Allowance);

/// Which part of a function's occupancy a scheduler has to preserve.
enum class KeptWaves {
  /// Up to KGPU::EnoughWaves: more don't matter.
  Enough,
  /// Half of that, for regions that are mostly idle: with fewer waves, each can
  /// use more registers for a better order.
  Half,
  /// As many as the largest work-group has, for the preamble: with barriers,
  /// all waves of a group have to be resident.
  LargestGroup
};

/// The pressure up to which schedulers may use registers: usually the highest
/// one at which \p MF has the same occupancy as with the \p Current one, as far
/// as \p Kept requires.
RegisterAllowance getAllowance(const MachineFunction &MF,
                               RegisterPressure Current,
                               KeptWaves Kept = KeptWaves::Enough);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_REGISTERALLOWANCE_H
