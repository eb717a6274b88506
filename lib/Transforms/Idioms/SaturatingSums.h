//===- SaturatingSums.h - Recognise saturating additions --------*- C++ -*-===//
//
// Programs write a saturating addition or subtraction as the plain one, with
// selects of the limits that depend on the signs of its operands and its
// result. The GPU has an instruction for that:
//
//   s = x + y
//   x < 0 && y < 0 && s >= 0 ? INT_MIN          ->   sadd.sat(x, y)
//   : x >= 0 && y >= 0 && s < 0 ? INT_MAX : s
//
// Also replaces selects that clamp a value to an upper limit with a minimum, if
// only their comparison has a wider type than the result.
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
