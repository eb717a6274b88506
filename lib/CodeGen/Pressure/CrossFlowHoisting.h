//===- CrossFlowHoisting.h - If-conversion: both sides at once --*- C++ -*-===//

#ifndef KCLC_CODEGEN_PRESSURE_CROSSFLOWHOISTING_H
#define KCLC_CODEGEN_PRESSURE_CROSSFLOWHOISTING_H

namespace llvm {
class FunctionPass;

/// Replaces short branches on which work-items disagree: both sides are
/// computed, and selects choose. Needs SSA form.
FunctionPass *createKGPUCrossCFGHoist();

} // namespace llvm

#endif // KCLC_CODEGEN_PRESSURE_CROSSFLOWHOISTING_H
