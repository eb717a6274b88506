//===- PreamblePromotion.h - Shared data in constant registers --*- C++ -*-===//
//
// What all waves of a shader read alike from memory that nobody writes, or from
// the constants that the shaders of a pipeline share, can be in constant
// registers before the first wave starts. The pass leaves calls that copy whole
// rows there, which the preamble takes, and reads of these registers.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEPROMOTION_H
#define KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEPROMOTION_H

namespace llvm {
class KGPUTargetMachine;
class ModulePass;

/// Without a target machine, as the registry makes it, the pass takes that of
/// the code generator's pipeline that it runs in.
ModulePass *createPreamblePromotionPass(KGPUTargetMachine *TM = nullptr);

} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_PREAMBLE_PREAMBLEPROMOTION_H
