//===- DivergentBlocks.h - Where work-items diverge -------------*- C++ -*-===//

#ifndef KCLC_ANALYSIS_DIVERGENTBLOCKS_H
#define KCLC_ANALYSIS_DIVERGENTBLOCKS_H

#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class BasicBlock;
class Function;

namespace KGPU {

/// The blocks that some work-items of a dispatch may run through without
/// others: a branch decides about them whose condition is not the same for all.
SmallPtrSet<const BasicBlock *, 16> findDivergentBlocks(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_DIVERGENTBLOCKS_H
