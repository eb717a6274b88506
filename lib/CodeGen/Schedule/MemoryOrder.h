//===- MemoryOrder.h - Which accesses of memory stay in order ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H
#define KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class AAResults;
class MachineInstr;
class SUnit;

namespace KGPU {

/// Whether loads behind \p MI may have to see what other work-items wrote
/// before it: it is a fence, an atomic or a volatile access, or may hold one.
/// Local memory needs no fence, so that a load of a flag may be all there is.
bool mayAcquire(const MachineInstr &MI);

/// Whether \p A and \p B access the same memory, or one of them is something
/// that no access of memory may pass. What only reads, or goes to another
/// memory or object, stays free.
bool mustKeepOrder(const MachineInstr &A, const MachineInstr &B, AAResults *AA);
/// Connects those of the \p Units, which come in the order of the program, that
/// keep their order.
void connectAccesses(MutableArrayRef<SUnit> Units, AAResults *AA);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H
