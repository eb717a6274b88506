//===- OrderSearch.h - List scheduling for the fewest idle cycles ---------===//
//
// Schedules a region top-down, if necessary several times with different
// penalties for waits at a sync flag, and returns the best order by the cost
// model of WaveClock.
//
// While a wave waits at a sync flag, other waves can issue instructions. But
// the idle cycles between dependent arithmetic are NOPs, which occupy the issue
// slots of all waves. After a sync, all results of the slow unit are available,
// so the position of the sync affects the idle cycles of later instructions.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_ORDERSEARCH_H
#define KCLC_CODEGEN_SCHEDULE_ORDERSEARCH_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class ScheduleDAGInstrs;

namespace KGPU {

/// Returns the best order found for the units of \p DAG, by their node numbers.
/// That is \p Current if no other order is better. \p Delays are the cycles
/// until the operands of each node from before the region are available.
SmallVector<unsigned, 64> findOrder(const ScheduleDAGInstrs &DAG,
                                    ArrayRef<unsigned> Current,
                                    ArrayRef<unsigned> Delays);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_ORDERSEARCH_H
