//===- IndexSigns.h - Indexes that are never negative -----------*- C++ -*-===//
//
// A distance that is added to a 64-bit address costs less if it has no sign.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXSIGNS_H
#define KCLC_ANALYSIS_INDEXSIGNS_H

namespace llvm {
class DataLayout;
class Value;

namespace KGPU {

/// Whether \p Index, of an element in a buffer, is known to have no sign. Takes
/// for granted that no buffer has 2 GB, and thus as many elements.
bool isNonNegativeIndex(const Value &Index, const DataLayout &DL);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXSIGNS_H
