//===- LoopFrequencies.h - How often blocks of machine code run -*- C++ -*-===//

#ifndef KCLC_CODEGEN_REGALLOC_PREPARE_LOOPFREQUENCIES_H
#define KCLC_CODEGEN_REGALLOC_PREPARE_LOOPFREQUENCIES_H

namespace llvm {
class FunctionPass;

/// Makes the machine code's branch probabilities say that loops go on.
FunctionPass *createLoopFrequenciesPass();

} // namespace llvm

#endif // KCLC_CODEGEN_REGALLOC_PREPARE_LOOPFREQUENCIES_H
