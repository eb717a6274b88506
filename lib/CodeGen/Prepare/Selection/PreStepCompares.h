//===- PreStepCompares.h - Test loop exits before the increment -----------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H

namespace llvm {
class BasicBlock;
class LoopInfo;

namespace KGPU {

/// If the branch at the end of \p Block compares the result of an addition of a
/// constant with a limit, tries to compare the operand of the addition with an
/// adjusted limit instead.
bool compareBeforeStep(BasicBlock &Block, const LoopInfo &Loops);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_PRESTEPCOMPARES_H
