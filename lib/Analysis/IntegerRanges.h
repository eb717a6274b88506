//===- IntegerRanges.h - What limits leave of integers ----------*- C++ -*-===//
//
// LLVM does not know that the GPU's minimum and maximum functions limit their
// results.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INTEGERRANGES_H
#define KCLC_ANALYSIS_INTEGERRANGES_H

#include "llvm/IR/ConstantRange.h"

namespace llvm {
namespace KGPU {

/// What \p V, an integer or each element of a vector, can be.
ConstantRange getIntegerRange(const Value &V);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INTEGERRANGES_H
