//===- PreStepCompares.h - Compare before increment (critical path) -------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H

namespace llvm {
class BasicBlock;
class LoopInfo;

namespace KGPU {

/// If the branch at the end of \p Block depends on an incremented value,
/// compares that value before the increment instead.
bool compareBeforeStep(BasicBlock &Block, const LoopInfo &Loops);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H
