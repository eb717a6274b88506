//===- IntegerRanges.h - Value ranges: what limits leave of integers ------===//
//
// LLVM does not know that the GPU's minimum and maximum functions limit their
// results.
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

/// What \p V, an integer or each element of a vector, can be.
ConstantRange getIntegerRange(const Value &V);

/// What \p Call leaves of the ranges that \p GetRange gives for its operands,
/// if it is a minimum or a maximum.
Optional<ConstantRange>
getLimitedRange(const CallInst &Call,
                function_ref<ConstantRange(Value &)> GetRange);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INTEGERRANGES_H
