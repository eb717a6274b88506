//===- RoundingConversions.h - Fold rounding into conversions ---*- C++ -*-===//
//
// The GPU's conversions from float to integer can round and saturate. Programs
// do both in separate operations before the conversion, which these functions
// fold:
//
//   (int)floor(x)                           =>  conversion that rounds down
//   (short)clamp(x, -32768.0f, 32767.0f)    =>  conversion that saturates
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Whether the result of an operation doesn't matter if an operand is a NaN.
bool ignoresNaN(FastMathFlags Flags);

/// Returns the replacement for \p I and the rounding or clamping before it, or
/// null if there is none to fold.
Value *foldIntoConversion(IRBuilderBase &B, const CastInst &I);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H
