//===- KGPUInstructionSelector.h - Instruction selection as a pass --------===//

#ifndef KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H
#define KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H

namespace llvm {
class FunctionPass;
class KGPUTargetMachine;

/// Makes the machine code of a function out of its IR.
FunctionPass *createKGPUISel(KGPUTargetMachine &TM);
/// What does so instead, in programs that have more than one way.
extern FunctionPass *(*OtherInstructionSelector)(KGPUTargetMachine &TM);

} // namespace llvm

#endif // KCLC_CODEGEN_SELECT_KGPUINSTRUCTIONSELECTOR_H
