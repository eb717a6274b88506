//===- MemoryOrder.h - Dependences between memory accesses ------*- C++ -*-===//
//
// Determines which memory accesses can't be reordered, and adds edges between
// them to the dependence graph of a scheduler. Accesses to different objects or
// address spaces are usually independent. Calls, fences, volatile accesses, and
// atomic operations are barriers: only loads of unchanging memory can be
// reordered with them. An atomic read-modify-write in local memory can also be
// reordered with loads of global memory, but not with other accesses, since it
// may take a lock that protects them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H
#define KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class AAResults;
class MachineInstr;
class SUnit;

namespace KGPU {

/// Whether \p MI may have acquire semantics, so that later loads can't move
/// above it: it is a call, a fence, or an atomic or volatile access. A volatile
/// load is enough, since programs can wait for a variable in local memory
/// without a fence.
bool mayAcquire(const MachineInstr &MI);

/// Whether \p A and \p B can't be reordered: they may access the same memory
/// and at least one of them writes, one of them may take a lock, or one is a
/// barrier for all memory accesses.
bool mustKeepOrder(const MachineInstr &A, const MachineInstr &B, AAResults *AA);
/// Adds the edges that keep \p Units in order if they can't be reordered. The
/// units have to be in program order.
void connectAccesses(MutableArrayRef<SUnit> Units, AAResults *AA);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H
