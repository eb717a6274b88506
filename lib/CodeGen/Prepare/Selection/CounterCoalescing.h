//===- CounterCoalescing.h - Avoid copies of induction variables ----------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_COUNTERCOALESCING_H
#define KCLC_CODEGEN_PREPARE_SELECTION_COUNTERCOALESCING_H

namespace llvm {
class BasicBlock;

namespace KGPU {

/// If \p Loop is a loop of one block, replaces the uses of induction variables
/// after it, so that the increment can write to the same register.
bool coalesceCounters(BasicBlock &Loop);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_COUNTERCOALESCING_H
