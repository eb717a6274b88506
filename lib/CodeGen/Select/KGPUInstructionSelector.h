//===- KGPUInstructionSelector.h - Instruction selection pass ---*- C++ -*-===//

#ifndef KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H
#define KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H

namespace llvm {
class FunctionPass;
class KGPUTargetMachine;

/// Selects machine instructions for the IR of each function.
FunctionPass *createKGPUISel(KGPUTargetMachine &TM);
/// If set, createKGPUISel returns the result of this function instead. Only
/// tools and tests set it, to replace the instruction selector.
extern FunctionPass *(*InstructionSelectorOverride)(KGPUTargetMachine &TM);

} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H
