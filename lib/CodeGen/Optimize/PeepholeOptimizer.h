//===- PeepholeOptimizer.h - Fewer instructions after selection -*- C++ -*-===//
//
// Selection writes every instruction on its own. This pass, on virtual
// registers, lets instructions take in what others only prepare for them.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_PEEPHOLEOPTIMIZER_H
#define KCLC_CODEGEN_OPTIMIZE_PEEPHOLEOPTIMIZER_H

namespace llvm {
class FunctionPass;
class PassRegistry;

FunctionPass *createKGPUPeepholeOptimizer();
void initializeKGPUPeepholeOptimizerPass(PassRegistry &);

/// Removes what nobody needs. Needs SSA form.
FunctionPass *createDeadInstructionsPass();
void initializeDeadInstructionsPass(PassRegistry &);

/// Keeps one number of a loop's counter instead of two. Needs SSA form.
FunctionPass *createCountedValuesPass();
void initializeCountedValuesPass(PassRegistry &);

} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_PEEPHOLEOPTIMIZER_H
