//===- FloatUses.h - Whether uses distinguish special numbers ---*- C++ -*-===//
//
// The GPU's absolute value, minimum and maximum differ from a comparison and a
// select for -0.0 and NaNs. Most uses make no difference between them:
//
//   d = x - y;  sum += d < 0 ? -d : d;       sum + -0.0 is sum + 0.0
//   v = v < 0 ? 0 : v;  byte = (uchar)v;     (uchar)NaN is undefined
//
// Without this, such sums of absolute differences run 1.4 times as long.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_CODEGEN_PREPARE_SELECTION_FLOATUSES_H
#define KCLC_CODEGEN_PREPARE_SELECTION_FLOATUSES_H

namespace llvm {
class Value;

namespace KGPU {

/// Whether all users of \p V compute the same if it is 0.0 instead of -0.0.
bool ignoreSignOfZero(const Value &V);

/// Whether the results of all users of \p V are undefined if it is a NaN.
bool ignoreNaN(const Value &V, unsigned MaxDepth = 4);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_CODEGEN_PREPARE_SELECTION_FLOATUSES_H
