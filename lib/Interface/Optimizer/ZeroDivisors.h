//===- ZeroDivisors.h - Allow divisions of integers by zero -----*- C++ -*-===//

#ifndef KCLC_INTERFACE_OPTIMIZER_ZERODIVISORS_H
#define KCLC_INTERFACE_OPTIMIZER_ZERODIVISORS_H

namespace llvm {
class Constant;

namespace KGPU {

/// Folds a division of integers or vectors, or its remainder. Where LLVM
/// doesn't define the result, it is \p X: if \p Y is zero, or the quotient
/// overflows.
Constant *foldDivision(unsigned Opcode, Constant *X, Constant *Y);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_OPTIMIZER_ZERODIVISORS_H
