//===- SaturatingSums.h - Sums that stop at the limits of their type ------===//
//
// Programs write them as a sum, and choices of the largest or the smallest
// number by the signs of the operands and the result. The GPU has one
// instruction for all of it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_SATURATINGSUMS_H
#define KCLC_TRANSFORMS_IDIOMS_SATURATINGSUMS_H

namespace llvm {
class SelectInst;
class Value;

namespace KGPU {

/// A saturating addition or subtraction in place of \p Last, the last of the
/// choices; null if it is anything else.
Value *rewriteSaturatingSum(SelectInst &Last);

/// One step for a comparison and a choice between the limit and the sum, where
/// only the comparison has room for more than the limit; null if \p Choice is
/// anything else:
///
///   (uchar)(x + y > 255 ? 255 : x + y)
Value *rewriteLimitedSum(SelectInst &Choice);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_SATURATINGSUMS_H
