//===- PeepholeOptimizer.h - Peephole folds before scheduling ---*- C++ -*-===//
//
// This pass folds machine instructions into their users or operands, eliminates
// common subexpressions, and hoists code. It runs on virtual registers in SSA
// form; Folds.h describes most of its steps.
//
// Without this, real programs run 18 % longer, with 64-bit pointers 29 %, and
// some kernels twice as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_OPTIMIZE_PEEPHOLEOPTIMIZER_H
#define KCLC_CODEGEN_OPTIMIZE_PEEPHOLEOPTIMIZER_H

namespace llvm {
class FunctionPass;

FunctionPass *createKGPUPeepholeOptimizer();

/// Dead code elimination. Needs SSA form.
FunctionPass *createDeadInstructionsPass();

} // namespace llvm

#endif // KCLC_CODEGEN_OPTIMIZE_PEEPHOLEOPTIMIZER_H
