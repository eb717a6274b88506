//===- DivergentBlocks.h - Blocks that only some work-items execute -------===//

#ifndef KCLC_ANALYSIS_DIVERGENTBLOCKS_H
#define KCLC_ANALYSIS_DIVERGENTBLOCKS_H

#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class BasicBlock;
class Function;

namespace KGPU {

/// The blocks of \p F that only some work-items of a dispatch may execute:
/// those between a divergent branch and its immediate post-dominator.
SmallPtrSet<const BasicBlock *, 16> findDivergentBlocks(Function &F);

} // namespace KGPU
} // namespace llvm

#endif // KCLC_ANALYSIS_DIVERGENTBLOCKS_H
