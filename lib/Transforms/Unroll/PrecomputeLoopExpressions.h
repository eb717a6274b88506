//===- PrecomputeLoopExpressions.h - Tables for counters --------*- C++ -*-===//
//
// What a loop computes from its counter alone is known before the program runs.
// Where that takes divisions, reading the result from a table of constants is
// faster.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_PRECOMPUTELOOPEXPRESSIONS_H
#define KCLC_TRANSFORMS_UNROLL_PRECOMPUTELOOPEXPRESSIONS_H

namespace llvm {
class FunctionPass;

/// Leaves loops alone that the unroller will replace by all their iterations,
/// since nothing is left of such expressions there.
FunctionPass *createPrecomputeLoopExpressionsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_PRECOMPUTELOOPEXPRESSIONS_H
