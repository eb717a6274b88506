//===- PreStepCompares.h - Conditions that wait for less (critical path) --===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H

namespace llvm {
class BasicBlock;
class LoopInfo;

namespace KGPU {

/// Lets the branch at the end of \p Block look at a counter before its step,
/// not behind it.
bool compareBeforeStep(BasicBlock &Block, const LoopInfo &Loops);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H
