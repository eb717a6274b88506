//===- SaturatingSums.h - Recognise saturating additions --------*- C++ -*-===//
//
// Replaces saturating additions and subtractions of signed integers that a
// program computes step by step with an intrinsic, for which the GPU has an
// instruction. Such a program adds the operands, compares the signs of operands
// and sum to find an overflow, and then selects the limit instead of the sum:
//
//   s = x + y
//   x < 0 && y < 0 && s >= 0 ? INT_MIN          ->   sadd.sat(x, y)
//   : x >= 0 && y >= 0 && s < 0 ? INT_MAX : s
//
// The conditions may combine signed comparisons, right shifts and bit
// operations in many ways: they are evaluated for all combinations of signs.
//
// Also replaces selects that clamp a value to an upper limit with a minimum, if
// the compared value is wider than the result.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_IDIOMS_SATURATINGSUMS_H
#define KCLC_TRANSFORMS_IDIOMS_SATURATINGSUMS_H

namespace llvm {
class SelectInst;
class Value;

namespace KGPU {

/// If \p Last is the last of these selects, returns a saturating addition or
/// subtraction; null otherwise.
Value *rewriteSaturatingAdd(SelectInst &Last);

/// If \p Select clamps a value to an upper limit, but only the comparison is in
/// a wider type, returns a minimum in that type. Returns null otherwise:
///
///   (uchar)(x + y > 255 ? 255 : x + y)   ->   (uchar)min(x + y, 255)
Value *rewriteClampedValue(SelectInst &Select);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_IDIOMS_SATURATINGSUMS_H
