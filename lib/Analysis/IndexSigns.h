//===- IndexSigns.h - Lower bounds of indexes -------------------*- C++ -*-===//
//
// Proves that an index isn't negative, or not below another constant: adding a
// zero-extended offset to a 64-bit address is cheaper than adding a
// sign-extended one. Follows the operands of the index and, given a dominator
// tree, uses the conditions of branches before it:
//
//   if (i > 0)
//     x = a[i - 1];       i - 1 isn't negative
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

/// Whether \p Index, of an element in a buffer, is never negative. Assumes that
/// buffers have fewer than 2^31 elements.
bool isNonNegativeIndex(const Value &Index, const DataLayout &DL);

/// Whether \p Index is at least \p Min in \p Block. Also uses the conditions of
/// dominating branches.
bool isIndexAtLeast(const Value &Index, int64_t Min, const DataLayout &DL,
                    const BasicBlock &Block, const DominatorTree &DT);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_INDEXSIGNS_H
