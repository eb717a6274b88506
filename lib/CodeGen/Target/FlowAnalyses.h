//===- FlowAnalyses.h - Dominators and loops across passes ------*- C++ -*-===//
//
// Most functions pass through the passes that may change their blocks as they
// are. Such a pass keeps the analyses of the blocks, and only brings them up to
// date when it did change something.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_TARGET_FLOWANALYSES_H
#define KCLC_CODEGEN_TARGET_FLOWANALYSES_H

namespace llvm {
class AnalysisUsage;
class MachineFunction;
class Pass;

namespace KGPU {
/// For getAnalysisUsage().
void keepFlowAnalyses(AnalysisUsage &AU);
/// For \p P, which has changed the blocks of \p MF.
void updateFlowAnalyses(const Pass &P, MachineFunction &MF);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_TARGET_FLOWANALYSES_H
