//===- CounterCoalescing.h - One register for a loop's counter --*- C++ -*-===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_COUNTERCOALESCING_H
#define KCLC_CODEGEN_PREPARE_SELECTION_COUNTERCOALESCING_H

namespace llvm {
class BasicBlock;

namespace KGPU {

/// Lets each counter of \p Loop, if it is a loop of one block, take a step in
/// place.
bool shareCounters(BasicBlock &Loop);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_COUNTERCOALESCING_H
