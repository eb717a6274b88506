//===- OrderSearch.h - List scheduling: the fewest idle cycles --*- C++ -*-===//
//
// Idle cycles between arithmetic are lost to all waves, but while one waits for
// a slow unit the others go on. Which order has the fewest idle cycles depends
// on when the wave waits, since all that it has fetched is there afterwards.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_ORDERSEARCH_H
#define KCLC_CODEGEN_SCHEDULE_ORDERSEARCH_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class ScheduleDAGInstrs;

namespace KGPU {

/// Returns the best order that it finds for the units of \p DAG, \p Now or
/// another one. They go by their numbers; \p Delays are the cycles until each
/// has what earlier blocks compute for it.
SmallVector<unsigned, 64> findOrder(const ScheduleDAGInstrs &DAG,
                                    ArrayRef<unsigned> Now,
                                    ArrayRef<unsigned> Delays);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_ORDERSEARCH_H
