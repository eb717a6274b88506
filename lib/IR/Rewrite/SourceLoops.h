//===- SourceLoops.h - Find loops by the order of blocks --------*- C++ -*-===//
//
// Code before a `break` can't reach the loop header again, so that LoopInfo
// doesn't include it in the loop. But lanes that execute it have not left the
// loop yet:
//
//   for (;;)
//     if (x == lane) {
//       f();               in the source loop, but not in LoopInfo's
//       break;
//     }
//
// As long as the blocks are in source order, a loop extends from its header to
// the last block that branches back to it.
//
//===----------------------------------------------------------------------===//

#ifndef KCLC_IR_REWRITE_SOURCELOOPS_H
#define KCLC_IR_REWRITE_SOURCELOOPS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include <memory>
#include <vector>

namespace llvm {
class BasicBlock;
class Function;

namespace KGPU {

/// The loop from block \p First to block \p Last, inclusive.
struct SourceLoop {
  size_t First, Last;
  SourceLoop *Parent;
  bool Communicates = false;

  bool contains(size_t Index) const { return First <= Index && Index <= Last; }
};

struct SourceLoops {
  /// Finds the loops of \p F, and marks those with a block that \p
  /// Communicates.
  SourceLoops(Function &F, function_ref<bool(const BasicBlock &)> Communicates);

  std::vector<BasicBlock *> Blocks;
  DenseMap<const BasicBlock *, size_t> Indexes;
  std::vector<std::unique_ptr<SourceLoop>> Loops; ///< Outer loops first.
  std::vector<SourceLoop *> Innermost; ///< By block; null outside of loops.

private:
  void findLoops();
};

} // namespace KGPU
} // namespace llvm

#endif // KCLC_IR_REWRITE_SOURCELOOPS_H
