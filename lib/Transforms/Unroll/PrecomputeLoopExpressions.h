//===- PrecomputeLoopExpressions.h - Tables for counters --------*- C++ -*-===//
//
// What a loop computes from its counter alone is known before the program runs.
// Where that takes divisions, reading the result from a table of constants is
// faster.
//
//   %i = phi [ 1, %entry ], [ %next, %loop ]
//   %q = udiv 100000, %i
//   %r = urem %q, 77
//
// becomes
//
//   %k = sub %i, 1
//   %p = getelementptr @table, 0, %k
//   %r = load i32, %p
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_UNROLL_PRECOMPUTELOOPEXPRESSIONS_H
#define KCLC_TRANSFORMS_UNROLL_PRECOMPUTELOOPEXPRESSIONS_H

namespace llvm {
class FunctionPass;

/// Leaves loops alone that the unroller will replace by all their iterations,
/// since nothing is left of such expressions there. Null unless somebody asks
/// for it (-disable-pcle=0): real programs divide by no counters.
FunctionPass *createPrecomputeLoopExpressionsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_UNROLL_PRECOMPUTELOOPEXPRESSIONS_H
