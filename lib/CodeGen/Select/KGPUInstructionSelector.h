//===- KGPUInstructionSelector.h - Instruction selection as a pass --------===//

#ifndef KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H
#define KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H

namespace llvm {
class FunctionPass;

/// Makes the machine code of a function out of its IR.
FunctionPass *createKGPUISel();

} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H
