//===- Schedulers.h - List schedulers: idle cycles get other work ---------===//
//
// Instructions of a block change places, so that values arrive while others are
// computed. Before allocation that costs registers, of which the schedulers
// take no more than leave room for as many waves; after it the copies and
// spills that the allocator added find their places.
//
// Without this, real programs take some 9 % longer, and products of a matrix
// and a vector nearly twice as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_SCHEDULERS_H
#define KCLC_CODEGEN_SCHEDULE_SCHEDULERS_H

namespace llvm {
struct MachineSchedContext;
class KGPUTargetMachine;
class ScheduleDAGInstrs;

namespace KGPU {

// For LLVM's scheduling passes, which own the result.

ScheduleDAGInstrs *createScheduler(MachineSchedContext &C,
                                   KGPUTargetMachine &TM);
ScheduleDAGInstrs *createPostAllocationScheduler(MachineSchedContext &C,
                                                 const KGPUTargetMachine &TM);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_SCHEDULERS_H
