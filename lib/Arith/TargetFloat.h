//===- TargetFloat.h - APFloat arithmetic as on the GPU ---------*- C++ -*-===//
//
// The GPU flushes denormals and converts in its own way, so folding constants
// with IEEE arithmetic would give other results. These functions return the
// GPU's. For values without hasTargetMath(), compare() and apply() return those
// of APFloat.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_TARGETFLOAT_H
#define KCLC_ARITH_TARGETFLOAT_H

#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/APSInt.h"

namespace llvm {
class KContext;

namespace KGPU {

/// Whether folding values of \p Semantics has to match the GPU.
bool hasTargetMath(const fltSemantics &Semantics, const KContext &Context);

/// Converts \p X to single precision, which is exact for halves.
float convertToSingle(const APFloat &X);

/// Compares denormals as zeros.
APFloat::cmpResult compare(const APFloat &L, const APFloat &R,
                           const KContext &Context);

enum class FloatOperation { Add, Subtract, Multiply, Divide };
/// Flushes denormal operands and results, unless the request preserves them.
APFloat apply(FloatOperation Operation, APFloat L, APFloat R,
              const KContext &Context);

/// Converts single to half precision, as a cast does. Preserves denormal
/// results, but values below the smallest one become zero.
APFloat convertSingleToHalf(const APFloat &X, const KContext &Context);

/// Converts to an integer as a cast does at run time: truncates toward zero,
/// saturates to the range of at least 16 bits, and removes the high bits for a
/// byte.
APSInt convertToInteger(const APFloat &X, unsigned Width, bool IsSigned);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ARITH_TARGETFLOAT_H
