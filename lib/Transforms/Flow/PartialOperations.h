//===- PartialOperations.h - Compute where it changes a value ---*- C++ -*-===//
//
//   if (c) x = f(); else x = 0;          if (c) y = f() + o; else y = o;
//   y = x + o;                      ->
//
// In loops, where lanes that bring the zero would wait for the sum each
// iteration.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_FLOW_PARTIALOPERATIONS_H
#define KCLC_TRANSFORMS_FLOW_PARTIALOPERATIONS_H

namespace llvm {
class FunctionPass;

/// For shaders: takes both zeros of a floating-point type as one.
FunctionPass *createPartialOperationsPass();
} // namespace llvm

#endif // KCLC_TRANSFORMS_FLOW_PARTIALOPERATIONS_H
