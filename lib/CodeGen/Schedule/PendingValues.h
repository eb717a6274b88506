//===- PendingValues.h - What blocks before have left under way -*- C++ -*-===//
//
// A block may begin before the last results of those in front of it are there.
// Whoever reads them had better come later than the rest.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_PENDINGVALUES_H
#define KCLC_CODEGEN_SCHEDULE_PENDINGVALUES_H

#include "llvm/CodeGen/ScheduleDAGMutation.h"
#include <memory>

namespace llvm {
class KGPUTargetMachine;

namespace KGPU {

/// For the scheduler after allocation, which goes from the top to the bottom.
std::unique_ptr<ScheduleDAGMutation>
createPendingValuesMutation(const KGPUTargetMachine &TM);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_PENDINGVALUES_H
