//===- ZeroDivisors.h - Allow divisions of integers by zero -----*- C++ -*-===//

#ifndef KCLC_INTERFACE_OPTIMIZER_ZERODIVISORS_H
#define KCLC_INTERFACE_OPTIMIZER_ZERODIVISORS_H

namespace llvm {
class Constant;
class Instruction;
class Value;
struct SimplifyQuery;

namespace KGPU {

/// Folds a division of integers or vectors, or its remainder. Where LLVM
/// doesn't define the result, \p X is divided by 1: if \p Y is zero, or the
/// quotient overflows.
Constant *foldDivision(unsigned Opcode, Constant *X, Constant *Y);

/// Whether LLVM doesn't define the result of this division.
bool isUndefinedDivision(unsigned Opcode, Constant *X, Constant *Y);

/// Returns a simpler value of \p Division, or null.
Value *simplifyDivision(const Instruction &Division,
                        const SimplifyQuery &Query);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_INTERFACE_OPTIMIZER_ZERODIVISORS_H
