//===- LastIterationBlocks.h - Blocks of a lane's last iteration ----------===//
//
// Finds blocks that belong to a loop in the source, but not in LoopInfo,
// because they have no path to the header:
//
//   for (;;)
//     if (broadcast_first(key) == key) {
//       n = reduce_add(1);
//       break;
//     }
//
// Only the lanes that leave the loop in this iteration execute the block with
// reduce_add, which counts them. After the loop, it would count all lanes, so
// the block must not move there.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_TRANSFORMS_SHADERS_LASTITERATIONBLOCKS_H
#define KCLC_TRANSFORMS_SHADERS_LASTITERATIONBLOCKS_H

#include "IR/Rewrite/SourceLoops.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"

namespace llvm {
namespace KGPU {

/// Finds blocks of loops after which a lane leaves the loop, by the order of
/// blocks. LLVM's passes preserve the source's order, also if a driver runs
/// them.
///
/// A block after the last back edge counts as after the loop, even if only one
/// exit leads there and others bypass it: a test such as `if (found)` after the
/// loop has the same blocks once jump threading has folded it for each exit.
class LastIterationBlocks {
public:
  explicit LastIterationBlocks(Function &F);

  /// Whether \p Block belongs to the last iteration of some lanes in a loop.
  bool contains(const BasicBlock &Block) const;

private:
  bool isBreak(const BasicBlock &Block, const SourceLoop &L) const;
  bool isMergedWithExit(const BasicBlock &Block, const SourceLoop &L) const;

  DominatorTree Dominators;
  PostDominatorTree PostDominators;
  LoopInfo Loops;
  SourceLoops Source;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_LASTITERATIONBLOCKS_H
