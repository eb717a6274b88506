//===- SimplifyCalls.h - Calls that need not be made ------------*- C++ -*-===//
//
// LLVM does not know what the GPU's functions compute, and so leaves products
// with 1, limits that no value reaches and the like.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SCALAR_SIMPLIFYCALLS_H
#define KCLC_TRANSFORMS_SCALAR_SIMPLIFYCALLS_H

namespace llvm {
class CallInst;
class Value;

namespace KGPU {
/// A simpler form of the call of an intrinsic, written in front of it; null
/// where there is none.
Value *simplifyCall(CallInst &Call);
} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_SIMPLIFYCALLS_H
