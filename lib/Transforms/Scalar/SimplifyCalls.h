//===- SimplifyCalls.h - Simplify calls of GPU intrinsics -------*- C++ -*-===//
//
// Peephole simplifications of intrinsics, such as multiplications with narrow
// factors, minima and maxima, and shuffles:
//
//   mad(x, 1.0, y)                    ->  x + y
//   min(max(min(x, 1000), 0), 255)    ->  min(max(x, 0), 255)
//   min(max(x, 0.0), 1.0)             ->  clamp(x)
//   shuffle((long)x, lane)            ->  (long)shuffle(x, lane)
//
// The intrinsic clamp always limits to the range from 0 to 1.
//
// Also replaces some intrinsics in address arithmetic with ordinary
// instructions, which LLVM's analyses understand.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_SIMPLIFYCALLS_H
#define KCLC_TRANSFORMS_SCALAR_SIMPLIFYCALLS_H

namespace llvm {
class CallInst;
class Value;

namespace KGPU {
/// Returns a simpler equivalent of \p Call, whose instructions are inserted
/// before it. Returns null if there is none.
Value *simplifyCall(CallInst &Call);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_SIMPLIFYCALLS_H
