//===- LastIterationBlocks.h - What lanes do last in a loop -----*- C++ -*-===//
//
//   for (;;)
//     if (broadcastFirst(key) == key) {
//       n = add(1);
//       break;
//     }
//
// No path leads from the sum back to the start of the loop, so that it is no
// part of it for stock analyses.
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

/// Finds the blocks of a function's loops behind which a lane leaves the loop,
/// by the order of blocks. Stock passes leave that as the source has it, also
/// if a driver runs them.
///
/// A block behind the last branch back counts as behind the loop, even if only
/// one exit leads there and others pass it: a test of what happened in the
/// loop, `if (found)`, looks the same once its branch is known at each exit.
class LastIterationBlocks {
public:
  explicit LastIterationBlocks(Function &F);

  /// Whether lanes leave a loop behind \p Block.
  bool contains(const BasicBlock &Block) const;

private:
  bool isBreak(const BasicBlock &Block, const SourceLoop &L) const;
  bool isJoined(const BasicBlock &Block, const SourceLoop &L) const;

  DominatorTree Dominators;
  PostDominatorTree PostDominators;
  LoopInfo Loops;
  SourceLoops Source;
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_TRANSFORMS_SHADERS_LASTITERATIONBLOCKS_H
