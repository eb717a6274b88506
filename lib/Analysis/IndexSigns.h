//===- IndexSigns.h - Indexes that are never negative -----------*- C++ -*-===//
//
// A distance that is added to a 64-bit address costs less if it has no sign.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_ANALYSIS_INDEXSIGNS_H
#define KCLC_ANALYSIS_INDEXSIGNS_H

#include <cstdint>

namespace llvm {
class BasicBlock;
class DataLayout;
class DominatorTree;
class Value;

namespace KGPU {

/// Whether \p Index, of an element in a buffer, is known to have no sign. Takes
/// for granted that no buffer has 2 GB, and thus as many elements.
bool isNonNegativeIndex(const Value &Index, const DataLayout &DL);

/// Whether \p Index is \p Least or more where \p Block uses it: the branches
/// that lead there count, too.
bool isIndexAtLeast(const Value &Index, int64_t Least, const DataLayout &DL,
                    const BasicBlock &Block, const DominatorTree &DT);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXSIGNS_H
