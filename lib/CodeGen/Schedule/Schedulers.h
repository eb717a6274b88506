//===- Schedulers.h - List scheduling before and after allocation ---------===//
//
// Reorders the instructions of a block: while a result is pending, independent
// instructions are issued. Before register allocation, this makes live ranges
// longer, so the scheduler only uses registers that don't lower occupancy too
// far; long regions that are mostly idle may use more. The scheduler after
// allocation places the copies and spills that the allocator has inserted.
//
// Without this, real programs run some 9 % longer, and products of a matrix and
// a vector nearly twice as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_SCHEDULERS_H
#define KCLC_CODEGEN_SCHEDULE_SCHEDULERS_H

namespace llvm {
struct MachineSchedContext;
class KGPUTargetMachine;
class ScheduleDAGInstrs;

namespace KGPU {

// For LLVM's scheduling passes, which take ownership.

ScheduleDAGInstrs *createScheduler(MachineSchedContext &C,
                                   KGPUTargetMachine &TM);
ScheduleDAGInstrs *createPostAllocationScheduler(MachineSchedContext &C,
                                                 const KGPUTargetMachine &TM);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_SCHEDULERS_H
