//===- SharedStorage.h - Order of half and full registers -------*- C++ -*-===//
//
// A full register may share its storage with two half ones, which the
// infrastructure does not know: its passes over physical registers would move
// the read of one behind the write of the other.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_SHAREDSTORAGE_H
#define KCLC_CODEGEN_SCHEDULE_SHAREDSTORAGE_H

#include "llvm/CodeGen/ScheduleDAGMutation.h"
#include <memory>

namespace llvm {
class KGPUTargetMachine;

namespace KGPU {

/// Adds what the dependence graph of a region lacks.
std::unique_ptr<ScheduleDAGMutation>
createSharedStorageMutation(const KGPUTargetMachine &TM);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_SHAREDSTORAGE_H
