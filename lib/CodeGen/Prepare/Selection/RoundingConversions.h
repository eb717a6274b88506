//===- RoundingConversions.h - Fold rounding into conversions ---*- C++ -*-===//
//
// The GPU's conversions from floating point to integers can also round and
// saturate. Programs round or clamp the value in a separate operation before
// the conversion. That operation can be folded into the conversion:
//
//   (int)floor(x)                       =>  conversion that rounds down
//   (ushort)clamp(x, 0.0f, 65535.0f)    =>  conversion that saturates
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Folds the rounding or clamping of the operand of \p I into the conversion \p
/// I. Returns the new value, or null.
Value *foldIntoConversion(IRBuilderBase &B, const CastInst &I);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H
