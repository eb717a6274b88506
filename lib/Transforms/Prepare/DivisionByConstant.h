//===- DivisionByConstant.h - Multiplications instead ----------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_PREPARE_DIVISIONBYCONSTANT_H
#define KCLC_TRANSFORMS_PREPARE_DIVISIONBYCONSTANT_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {
/// The result of \p Division, a scalar division or remainder, without dividing;
/// null if its divisor is not constant. The high half of a product with a magic
/// number is the quotient, but for a shift and a correction.
Value *divideByConstant(IRBuilderBase &B, BinaryOperator &Division);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_PREPARE_DIVISIONBYCONSTANT_H
