//===- PendingValues.h - Latency across basic block boundaries --*- C++ -*-===//
//
// Sets the ready cycle of instructions that use results of arithmetic or
// texture instructions shortly before the region, in the same block or in some
// predecessor blocks. These may still be pending when a region begins. The
// scheduler then issues independent instructions first.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_PENDINGVALUES_H
#define KCLC_CODEGEN_SCHEDULE_PENDINGVALUES_H

#include "llvm/CodeGen/ScheduleDAGMutation.h"
#include <memory>

namespace llvm {
class KGPUTargetMachine;

namespace KGPU {

/// For top-down scheduling after register allocation.
std::unique_ptr<ScheduleDAGMutation>
createPendingValuesMutation(const KGPUTargetMachine &TM);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_PENDINGVALUES_H
