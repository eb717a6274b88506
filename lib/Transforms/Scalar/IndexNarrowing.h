//===- IndexNarrowing.h - Narrow 64-bit indexes to 32 bits ------*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SCALAR_INDEXNARROWING_H
#define KCLC_TRANSFORMS_SCALAR_INDEXNARROWING_H

namespace llvm {
class GetElementPtrInst;

namespace KGPU {

/// Computes the index of \p GEP in 32 bits if that results in the same address.
/// Returns whether it does.
bool narrowIndex(GetElementPtrInst &GEP);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_INDEXNARROWING_H
