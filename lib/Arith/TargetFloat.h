//===- TargetFloat.h - Constant arithmetic by the GPU's rules -------------===//
//
// The GPU flushes denormals and has its own conversions, so constants that it
// would have computed are not folded the IEEE way. Each function follows the
// GPU when the context folds for it and the value is of single or half
// precision; otherwise it does what APFloat does.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ARITH_TARGETFLOAT_H
#define KCLC_ARITH_TARGETFLOAT_H

#include "llvm/ADT/APFloat.h"
#include "llvm/ADT/APSInt.h"

namespace llvm {
class KContext;

namespace KGPU {

/// Whether values of \p Semantics follow the GPU in \p Context.
bool hasTargetMath(const fltSemantics &Semantics, const KContext &Context);

/// The value as a float, exact for half values.
float convertToHalf(const APFloat &X);

/// Denormals equal zero.
APFloat::cmpResult compare(const APFloat &L, const APFloat &R,
                           const KContext &Context);

enum class FloatOperation { Add, Subtract, Multiply, Divide };
/// Denormal operands and results become zeros unless the request keeps them.
APFloat apply(FloatOperation Operation, APFloat L, APFloat R,
              const KContext &Context);

/// What a cast makes of a single value. It keeps denormal halves, but rounds
/// nothing up to the smallest one.
APFloat convertSingleToHalf(const APFloat &X, const KContext &Context);

/// The integer that a cast makes of \p X at run time: the nearest one of at
/// least 16 bits, from which a byte is cut.
APSInt convertToInteger(const APFloat &X, unsigned Width, bool IsSigned);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ARITH_TARGETFLOAT_H
