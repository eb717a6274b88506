//===- RoundingConversions.h - Floating-point numbers become integers -----===//
//
// The GPU's conversions can round and stay within the integers by themselves.
// Programs write both as operations of their own in front of a conversion.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H
#define KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H

#include "llvm/IR/IRBuilder.h"

namespace llvm {
namespace KGPU {

/// Whether an operation may take a NaN for any number.
bool ignoresNaN(FastMathFlags Flags);

/// One conversion for \p I and what stands in front of it; null where they are
/// more than that.
Value *foldIntoConversion(IRBuilderBase &B, const CastInst &I);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_ROUNDINGCONVERSIONS_H
