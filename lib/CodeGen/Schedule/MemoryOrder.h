//===- MemoryOrder.h - Which accesses of memory stay in order ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H
#define KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class AAResults;
class SUnit;

namespace KGPU {

/// Connects those of the \p Units, which come in the order of the program, that
/// access the same memory, and all of them with those that nothing may pass.
/// What only reads, or goes to another memory or object, stays free.
void connectAccesses(MutableArrayRef<SUnit> Units, AAResults *AA);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_SCHEDULE_MEMORYORDER_H
