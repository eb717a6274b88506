//===- IndexNarrowing.h - Indexes that a word holds (narrowing) -*- C++ -*-===//

#ifndef KCLC_TRANSFORMS_SCALAR_INDEXNARROWING_H
#define KCLC_TRANSFORMS_SCALAR_INDEXNARROWING_H

namespace llvm {
class GetElementPtrInst;

namespace KGPU {

/// Lets \p GEP take its index from arithmetic on words, where 64 bits are only
/// the type in which the program computes it.
void shortenIndex(GetElementPtrInst &GEP);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SCALAR_INDEXNARROWING_H
