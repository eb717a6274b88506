//===- IntegerRanges.h - Value ranges of integers ---------------*- C++ -*-===//
//
// Computes constant ranges through extensions, and through calls of the GPU's
// minimum and maximum intrinsics, whose effect LLVM doesn't know.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INTEGERRANGES_H
#define KCLC_ANALYSIS_INTEGERRANGES_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/IR/ConstantRange.h"

namespace llvm {
class CallInst;

namespace KGPU {

/// The range of \p V, an integer or a vector with this range in each element.
ConstantRange getIntegerRange(const Value &V);

/// The range of \p Call if it is a minimum or maximum, and None otherwise. \p
/// GetRange returns the ranges of its operands.
Optional<ConstantRange>
getMinMaxRange(const CallInst &Call,
               function_ref<ConstantRange(Value &)> GetRange);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INTEGERRANGES_H
